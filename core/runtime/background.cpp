#include "core/runtime/background.h"

#include "core/api/host_callback.h"
#include "core/runtime/log.h"
#include "core/runtime/services.h"
#include "platform/thread.h"

#include <condition_variable>
#include <memory>
#include <stdexcept>
#include <thread>

namespace orva {
namespace {

struct Delays {
  std::mutex lock; // It guards the members below.
  std::condition_variable changed;
  int count = 0;
  std::thread::id exitingThread; // none before the exit

  void Add(int change) {
    const std::lock_guard guard(lock);
    count += change;
    changed.notify_all();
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

void WaitForDelays() {
  // When the exit comes from a callback, some of the work is probably waiting for this very thread.
  constexpr std::chrono::seconds Longest{30}, LongestInCallback{3};
  const auto limit = CallbackScope::IsInsideAny() ? LongestInCallback : Longest;
  Delays& delays = TheDelays();
  std::unique_lock guard(delays.lock);
  delays.exitingThread = std::this_thread::get_id();
  delays.changed.wait_for(guard, limit, [&] { return delays.count == 0; });
}

const LoadStep waitAtUnload(UnloadWaitOrder, nullptr, WaitForDelays);

} // namespace

UnloadDelay::UnloadDelay() { TheDelays().Add(1); }
UnloadDelay::~UnloadDelay() { TheDelays().Add(-1); }

// The delay is counted first, so that the exit waits for all who still see none.
HostWork::HostWork() {
  if (TheDelays().IsAnotherThreadExiting()) throw std::runtime_error("the process exits");
}

void RunInBackground(std::function<void()> job) {
  std::thread([delay = std::make_unique<UnloadDelay>(), job = std::move(job)]() mutable {
    platform::NameThread("orva-finish");
    try {
      job();
    } catch (const std::exception& error) {
      WriteLog("RunInBackground() FAIL!! %s", error.what());
    }
    job = nullptr; // What the job holds must be freed before the unload may go on.
  }).detach();
}

} // namespace orva
