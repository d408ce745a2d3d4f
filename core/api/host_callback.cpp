#include "core/api/host_callback.h"

#include "core/api/deferred_stop.h"

namespace orva {

void HostCalls::RunStop(const std::function<void()>& stop) const {
  DeferredStops stops;
  stops.Begin(stop);
  if (!CallbackScope::IsInsideAny()) (void)stops.WaitUnlessStuck([this] { return IsStuck(); });
}

void HostCalls::Destroy(const std::function<void()>& teardown, bool isOnOwnThread) {
  const bool mustDefer = isOnOwnThread || IsCallingOnThisThread();
  if (mustDefer) calls.Close();
  DeferredStops stops;
  stops.Begin([this, teardown, mustDefer] {
    if (mustDefer) calls.WaitForOthers(WithoutLimit);
    teardown();
    calls.Close();
    WaitForCallbacks();
  });
  if (!mustDefer && !stops.WaitUnlessStuck([this] { return IsStuck(); })) calls.Close();
}

void HostCalls::WaitForCallbacks() {
  if (!calls.IsAnotherStuck()) calls.WaitForOthers(Patience);
}

} // namespace orva
