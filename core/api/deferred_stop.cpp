/*
 * Keeps track of stops that run in the background and lets other threads wait for them. Each stop
 * is listed and then given to a background thread; if there is none, it stays listed until a
 * waiting thread runs it. Both ways go through one atomic claim, so a stop runs once.
 */
#include "core/api/deferred_stop.h"

#include "core/runtime/background.h"
#include "core/runtime/log.h"

#include <algorithm>
#include <exception>

namespace orva {

void RunStop(std::function<void()> stop, bool mustDefer) {
  if (mustDefer)
    RunInBackground(std::move(stop));
  else
    stop();
}

struct DeferredStops::Pending {
  std::function<void()> run;
  std::atomic<bool> isClaimed = false, lacksThread = false;
  std::promise<void> promise;
  const std::shared_future<void> done = promise.get_future();

  void RunUnlessClaimed() {
    if (isClaimed.exchange(true)) return;
    try {
      run();
    } catch (const std::exception& error) { // often nobody asks for the result
      WriteLog("A stop in the background FAIL!! %s", error.what());
    }
    // The promise is also fulfilled after a logged exception, otherwise waiters would hang.
    promise.set_value();
  }
};

void DeferredStops::Add(std::function<void()> run, std::function<void()> saveFiles) {
  const auto stop = std::make_shared<Pending>();
  stop->run = std::move(run);
  {
    const std::lock_guard guard(lock);
    // The stop is listed before it is launched, so a wait that begins after Add can't miss it.
    stops.push_back(stop);
  }
  try { // without a thread or memory, the stop runs on the thread that waits for it
    stop->lacksThread = !RunInBackground([stop] { stop->RunUnlessClaimed(); }, std::move(saveFiles));
  } catch (const std::exception&) {
    stop->lacksThread = true;
  }
}

std::vector<std::shared_ptr<DeferredStops::Pending>> DeferredStops::Unfinished() {
  const std::lock_guard guard(lock);
  std::erase_if(stops, [](const auto& stop) {
    return stop->done.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  });
  // The result is a copy, so callers wait without the lock and Add stays quick.
  return stops;
}

bool DeferredStops::WaitForAll(std::chrono::milliseconds limit) {
  // All stops share one deadline: of 100 ms, a first stop that takes 70 leaves 30 for the next. A
  // limit of 0 just polls.
  const auto deadline = std::chrono::steady_clock::now() + limit;
  return std::ranges::all_of(
      Unfinished(), [&](const auto& stop) { return stop->done.wait_until(deadline) == std::future_status::ready; });
}

bool DeferredStops::WaitUnlessStuck(const std::function<bool()>& isStuck, std::chrono::milliseconds limit) {
  // WaitForAll would never see these stops finish, as no thread is running them. `limit` doesn't
  // cover the time they take here.
  RunWithoutThreads();
  return WaitUnlessHeldUp([this](std::chrono::milliseconds step) { return WaitForAll(step); }, isStuck, limit);
}

void DeferredStops::RunWithoutThreads() {
  for (const auto& stop : Unfinished())
    if (stop->lacksThread) stop->RunUnlessClaimed();
}

} // namespace orva
