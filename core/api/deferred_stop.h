// A host may stop an object from inside one of its callbacks. A stop joins the object's threads, so it would wait for
// its own thread there, or for one that is waiting for it. So it is deferred: it runs on a background thread, and
// completes once the callback has returned. The exit of the process waits for deferred stops. Inside callbacks of other
// objects a stop is awaited as anywhere.
//
//   a stop that nothing has to wait for             RunStop, or HostCalls::RunStop (host_callback.h)
//   a stop that a later start or stop must await    DeferredStops
//   a destroy                                       HostCalls::Destroy
//
// A stop must own a reference to whatever it works on.
#pragma once

#include "core/api/host_callback.h"

#include <future>
#include <memory>
#include <utility>
#include <vector>

namespace orva {

void RunStop(std::function<void()> stop, bool mustDefer);

// DeferredStops are the stops of one object that are in progress. All functions are safe from any thread.
class DeferredStops {
 public:
  // The stop begins at once, in the background. This never blocks, so it may be called under the lock that guards the
  // object's state. Exceptions of the stop go to the log, and to the caller that asks for the result. For `saveFiles`
  // see RunInBackground.
  template <class Stop>
  std::shared_future<std::invoke_result_t<Stop>> Begin(Stop stop, std::function<void()> saveFiles = nullptr) {
    // The future holds on to the task, but what the stop has captured must be freed as soon as it has run.
    using Result = std::invoke_result_t<Stop>;
    const auto task = std::make_shared<std::packaged_task<Result()>>(
        [once = std::make_unique<Stop>(std::move(stop))]() mutable { return (*std::exchange(once, nullptr))(); });
    const std::shared_future<Result> result = task->get_future();
    Add(
        [task, result] {
          (*task)();
          (void)result.get();
        },
        std::move(saveFiles));
    return result;
  }

  // This runs no stop itself. The result is false when one is still in progress.
  bool WaitForAll(std::chrono::milliseconds limit);
  // For stops that call the host. `isStuck` says that such a call doesn't return: it may need a lock that the caller
  // holds, or the caller's thread. Then the result is false, and the stops go on. Call this outside of callbacks.
  bool WaitUnlessStuck(const std::function<bool()>& isStuck, std::chrono::milliseconds limit = WithoutLimit);
  void RunWithoutThreads(); // runs the stops for which the process had no thread, here and to their end

 private:
  struct Pending;
  void Add(std::function<void()> run, std::function<void()> saveFiles);
  std::vector<std::shared_ptr<Pending>> Unfinished();

  std::mutex lock; // It guards `stops`.
  std::vector<std::shared_ptr<Pending>> stops;
};

} // namespace orva
