#include "core/api/host_callback.h"

#include "core/api/deferred_stop.h"

namespace orva {

void HostCalls::Destroy(const std::function<void()>& teardown, bool isOnOwnThread) {
  const bool mustDefer = isOnOwnThread || IsCallingOnThisThread();
  if (mustDefer) calls.Close();
  const auto destroy = [this, teardown, mustDefer] {
    if (mustDefer) calls.WaitForOthers(WithoutLimit);
    teardown();
    calls.Close();
    WaitForCallbacks();
  };
  RunStop(destroy, mustDefer);
}

void HostCalls::WaitForCallbacks() {
  if (!calls.IsAnotherStuck()) calls.WaitForOthers(Patience);
}

} // namespace orva
