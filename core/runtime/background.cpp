#include "core/runtime/background.h"

#include "core/runtime/host_access.h"
#include "core/runtime/log.h"
#include "core/runtime/services.h"
#include "platform/exit_order.h"
#include "platform/leavable_thread.h"
#include "platform/thread.h"

#include <condition_variable>
#include <deque>
#include <list>
#include <memory>
#include <optional>
#include <stdexcept>
#include <thread>
#include <utility>

namespace orva {
namespace {

struct Job {
  Job(std::function<void()> work, std::function<void()> saveFiles)
      : delay(std::in_place), work(std::move(work)), saveFiles(std::move(saveFiles)) {}

  std::optional<UnloadDelay> delay; // It ends last, once all that the functions hold is freed.
  const std::function<void()> work, saveFiles;
};

struct Delays {
  std::mutex lock; // It guards the members below.
  std::condition_variable changed;
  int count = 0;
  std::deque<std::shared_ptr<Job>> waiting; // No thread has taken them yet.
  std::list<std::shared_ptr<Job>> running;
  size_t startingThreads = 0;    // Each of them will take a job.
  std::thread::id exitingThread; // none before the exit

  void Add(int change) {
    const std::lock_guard guard(lock);
    count += change;
    changed.notify_all();
  }
  void Put(std::shared_ptr<Job> job) {
    const std::lock_guard guard(lock);
    waiting.push_back(std::move(job));
    ++startingThreads;
  }
  void GiveUpStart() {
    const std::lock_guard guard(lock);
    --startingThreads;
    changed.notify_all();
  }
  std::shared_ptr<Job> Take(bool isStarting) {
    const std::lock_guard guard(lock);
    startingThreads -= isStarting;
    if (waiting.empty()) return nullptr;
    running.push_back(std::move(waiting.front()));
    waiting.pop_front();
    return running.back();
  }
  void Leave(const std::shared_ptr<Job>& job) {
    const std::lock_guard guard(lock);
    running.remove(job);
  }
  std::list<std::shared_ptr<Job>> TakeRunning() {
    const std::lock_guard guard(lock);
    return std::move(running);
  }
  bool IsAnotherThreadExiting() {
    const std::lock_guard guard(lock);
    return exitingThread != std::thread::id() && exitingThread != std::this_thread::get_id();
  }
};

Delays& TheDelays() {
  // The object is never freed, because work may end after the process has begun to exit.
  static auto& delays = *new Delays;
  return delays;
}

void RunJobs(bool isStarting) {
  while (const std::shared_ptr<Job> job = TheDelays().Take(std::exchange(isStarting, false))) {
    try {
      job->work();
    } catch (const std::exception& error) {
      WriteLog("RunInBackground() FAIL!! %s", error.what());
    }
    TheDelays().Leave(job);
  }
}

// The exit comes from a callback or a signal handler. The work that this has interrupted never goes on.
bool IsInsideWork() { return platform::IsNamedThread() || HostVisit::IsOnThisThread(); }

// The result is false when some work isn't done. Jobs for which there was no thread run here, unless this thread is
// inside other work: they might wait for it.
bool WaitForDelays(std::chrono::seconds limit) {
  const auto deadline = std::chrono::steady_clock::now() + limit;
  Delays& delays = TheDelays();
  std::unique_lock guard(delays.lock);
  const auto mustHelp = [&, canHelp = !IsInsideWork()] {
    return canHelp && delays.waiting.size() > delays.startingThreads;
  };
  while (delays.changed.wait_until(guard, deadline, [&] { return mustHelp() || delays.count == 0; })) {
    if (delays.count == 0) return true;
    guard.unlock();
    RunJobs(/*isStarting=*/false);
    guard.lock();
  }
  return false;
}

// The work that the exit has interrupted on this thread may hold a lock that this needs, too.
void SaveFiles(const std::shared_ptr<Job>& job, std::chrono::seconds limit) {
  try {
    platform::LeavableThread("orva-finish", [job] { job->saveFiles(); }).Join(limit);
  } catch (const std::system_error& error) {
    WriteLog("The exit leaves files unfinished: %s", error.what());
  }
}

void NoteExit() {
  Delays& delays = TheDelays();
  const std::lock_guard guard(delays.lock);
  delays.exitingThread = std::this_thread::get_id();
}

// A callback that the exit has interrupted, or that waits for the exiting thread, never returns. Neither does the work
// that waits for it. So its files are finished as they are.
void FinishWork() {
  constexpr std::chrono::seconds Longest{30}, LongestInside{3};
  Delays& delays = TheDelays();
  const bool isHeldUp = HostAccess::IsHeldUp() || IsInsideWork();
  if (WaitForDelays(isHeldUp ? LongestInside : Longest)) return;
  if (isHeldUp) {
    for (const std::shared_ptr<Job>& job : delays.TakeRunning()) {
      if (job->saveFiles) SaveFiles(job, Longest);
      job->delay.reset();
    }
    WaitForDelays(IsInsideWork() ? LongestInside : Longest);
  }
  platform::LeaveLibraries();
}

constexpr int BeforeAllEnds = UnloadWaitOrder - 100; // so that none is begun behind them
const LoadStep noteAtUnload(BeforeAllEnds, nullptr, NoteExit);
const LoadStep waitAtUnload(UnloadWaitOrder, nullptr, FinishWork);

} // namespace

UnloadDelay::UnloadDelay() { TheDelays().Add(1); }
UnloadDelay::~UnloadDelay() { TheDelays().Add(-1); }

// The delay is counted first, so that the exit waits for all who still see none.
HostWork::HostWork() {
  if (TheDelays().IsAnotherThreadExiting()) throw std::runtime_error("the process exits");
}

// The job is in the list first, because a thread that can't be started would take it along.
bool RunInBackground(std::function<void()> work, std::function<void()> saveFiles) {
  TheDelays().Put(std::make_shared<Job>(std::move(work), std::move(saveFiles)));
  try {
    std::thread([] {
      platform::NameThread("orva-finish");
      RunJobs(/*isStarting=*/true);
    }).detach();
    return true;
  } catch (const std::system_error&) {
    TheDelays().GiveUpStart();
    return false;
  }
}

} // namespace orva
