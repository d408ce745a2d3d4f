#include "platform/leavable_thread.h"

#include "platform/thread.h"
#include "platform/time_until.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>

#include <unistd.h>

namespace orva::platform {

struct LeavableThread::Run {
  ~Run() {
    if (thread.joinable()) thread.detach();
  }

  const pid_t process = getpid();
  std::mutex lock; // guards the rest; the thread takes it last of all
  std::condition_variable ended;
  std::thread thread;
  bool hasEnded = false;
};

namespace {

thread_local const void* runOfThisThread = nullptr;

} // namespace

LeavableThread::LeavableThread(const char* name, std::function<void()> work) : run(std::make_shared<Run>()) {
  NoteThreadStart();
  const std::lock_guard guard(run->lock);
  run->thread = std::thread([run = run, name, work = std::move(work)]() mutable {
    NameThread(name);
    runOfThisThread = run.get();
    work();
    work = nullptr; // before the end, since what it holds may be held up, too
    const std::lock_guard guard(run->lock);
    run->hasEnded = true;
    run->ended.notify_all();
  });
}

bool LeavableThread::IsCurrent() const { return run && runOfThisThread == run.get(); }

bool LeavableThread::Join(std::chrono::milliseconds limit) const {
  if (IsCurrent()) return false;
  if (!run || run->process != getpid()) return true; // the child of a fork doesn't have the thread
  std::unique_lock guard(run->lock);
  if (!run->ended.wait_for(guard, limit, [this] { return run->hasEnded; })) return false;
  if (run->thread.joinable()) run->thread.join();
  return true;
}

void JoinAll(std::span<const LeavableThread> threads) {
  const auto end = std::chrono::steady_clock::now() + Patience;
  for (const LeavableThread& thread : threads) thread.Join(TimeUntil(end));
}

} // namespace orva::platform
