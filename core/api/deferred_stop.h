// Stops that a host may call from inside a callback. A stop joins the object's threads; inside a callback it would wait
// for its own thread, or for one that is waiting for it. There it is deferred: it runs on a background thread, and
// completes once the callback has returned. The exit of the process waits for deferred stops.
//
//   a stop that nothing has to wait for             RunStop
//   a stop that a later start or stop must await    DeferredStops
//   a destroy                                       HostCalls::Destroy (host_callback.h)
//
// A stop must own a reference to whatever it works on.
#pragma once

#include "core/api/host_callback.h"

#include <future>
#include <memory>
#include <utility>
#include <vector>

namespace orva {

void RunStop(std::function<void()> stop, bool mustDefer = CallbackScope::IsInsideAny());

// The stops of one object that are in progress. Safe from any thread.
class DeferredStops {
 public:
  // Never blocks, so it may be called under the lock that guards the object's state. A deferred stop begins
  // at once, in the background; otherwise it runs in the next WaitForAll(), which the caller owes.
  template <class Stop>
  std::shared_future<std::invoke_result_t<Stop>> Begin(Stop stop, bool mustDefer = CallbackScope::IsInsideAny()) {
    // The future holds on to the task; what the stop has captured must go as soon as it has run.
    using Result = std::invoke_result_t<Stop>;
    const auto task = std::make_shared<std::packaged_task<Result()>>(
        [once = std::make_unique<Stop>(std::move(stop))]() mutable { return (*std::exchange(once, nullptr))(); });
    const std::shared_future<Result> result = task->get_future();
    Add([task] { (*task)(); }, mustDefer);
    return result;
  }

  void WaitForAll();                                // not inside a callback, nor inside one of the stops
  bool WaitForAll(std::chrono::milliseconds limit); // runs none itself; false when one is still in progress

 private:
  struct Pending;
  void Add(std::function<void()> run, bool mustDefer);
  std::vector<std::shared_ptr<Pending>> Unfinished();

  std::mutex lock; // guards the list
  std::vector<std::shared_ptr<Pending>> stops;
};

} // namespace orva
