#include "core/api/host_callback.h"

#include "core/api/deferred_stop.h"

namespace orva {

void HostCalls::RunStop(const std::function<void()>& stop) const {
  DeferredStops stops;
  const std::shared_future<void> end = stops.Begin(stop);
  if (!IsCallingOnThisThread() && stops.WaitUnlessStuck([this] { return IsStuck(); })) end.get();
}

void HostCalls::Destroy(const std::function<void()>& teardown, bool isOnOwnThread) {
  const bool mustDefer = isOnOwnThread || IsCallingOnThisThread();
  if (mustDefer) calls.Close();
  DeferredStops stops;
  const std::shared_future<void> end = stops.Begin([this, teardown, mustDefer] {
    struct Closing { // also when the teardown throws
      HostCalls& host;
      ~Closing() {
        host.calls.Close();
        host.WaitForCallbacks();
      }
    } const closing{*this};
    if (mustDefer) calls.WaitForOthers(WithoutLimit);
    teardown();
  });
  if (mustDefer) return;
  if (stops.WaitUnlessStuck([this] { return IsStuck(); }))
    end.get();
  else
    calls.Close();
}

void HostCalls::WaitForCallbacks() {
  if (!calls.IsAnotherStuck()) calls.WaitForOthers(Patience);
}

} // namespace orva
