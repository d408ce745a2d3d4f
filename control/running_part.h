// Holds the part of an object whose thread calls the host: a server's sockets or a scan. Releasing it joins that
// thread, which must happen neither inside a callback nor without limit, so it is done in the background.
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
    if (part) releases.Begin([old = std::move(part), owner = std::move(owner)]() mutable { old.reset(); });
    part = std::move(next);
  }

  // These two are about all parts that were replaced.
  bool IsReleased() { return releases.WaitForAll({}); }
  // Returns at once inside a callback of `host`, and gives up on one that is stuck on another thread.
  void WaitForRelease(const HostCalls& host) {
    if (!host.IsCallingOnThisThread()) (void)releases.WaitUnlessStuck([&] { return host.IsStuck(); });
  }

 private:
  mutable std::mutex lock; // It guards `part`.
  std::shared_ptr<Part> part;
  DeferredStops releases;
};

} // namespace orva
