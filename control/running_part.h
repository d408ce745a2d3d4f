// Holds the part of an object whose thread calls the host: a server's sockets, a scan, an open port. Releasing it joins
// that thread, which must happen neither inside a callback nor without limit, so it is done in the background.
#pragma once

#include "core/api/deferred_stop.h"

namespace orva {

// Any thread may use it.
template <class Part>
class RunningPart {
 public:
  std::shared_ptr<Part> Get() const {
    const std::lock_guard guard(lock);
    return part;
  }

  // This never blocks. `owner` is what the old part's thread uses; it is kept until that thread has ended.
  void Replace(std::shared_ptr<Part> next, std::shared_ptr<void> owner) {
    const std::lock_guard guard(lock);
    if (part) {
      const auto done = std::make_shared<std::promise<void>>();
      const std::shared_future<void> isDone = done->get_future();
      RunStop(
          [old = std::move(part), owner, done, earlier = released]() mutable {
            old.reset();
            if (earlier.valid()) earlier.wait();
            done->set_value();
          },
          /*mustDefer=*/true);
      released = isDone;
    }
    part = std::move(next);
  }

  // These two are about all parts that were replaced.
  bool IsReleased(std::chrono::milliseconds wait = {}) const {
    std::unique_lock guard(lock);
    const std::shared_future<void> last = released;
    guard.unlock();
    return !last.valid() || last.wait_for(wait) == std::future_status::ready;
  }

  // Returns at once inside a callback of `host`, and gives up on one that is stuck on another thread.
  void WaitForRelease(const HostCalls& host) const {
    if (host.IsCallingOnThisThread()) return;
    (void)WaitUnlessHeldUp([this](std::chrono::milliseconds step) { return IsReleased(step); },
                           [&] { return host.IsStuck(); });
  }

 private:
  mutable std::mutex lock; // guards the rest
  std::shared_ptr<Part> part;
  std::shared_future<void> released;
};

} // namespace orva
