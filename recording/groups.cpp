#include "recording/groups.h"

#include "core/background.h"
#include "core/host_callback.h"
#include "core/log.h"
#include "core/services.h"

#include <map>

namespace orva {
namespace {

struct Groups {
  std::mutex lock; // guards the map
  std::map<void*, std::shared_ptr<CAVSyncRecorder>> byHandle;
};
Groups& groups = *new Groups; // never freed: while one thread of the host exits, others may still be calling

// The recorders are stopped by their pool, but the file that they share is their group's to finish.
void StopGroupsAtUnload() {
  const std::lock_guard guard(groups.lock);
  try {
    for (const auto& entry : groups.byHandle) RunInBackground([group = entry.second] { group->Stop(true, 0); });
  } catch (const std::exception& error) {
    WriteLog("StopGroupsAtUnload() FAIL!! %s", error.what());
  }
}
const LoadStep stopAtUnload(UnloadWaitOrder - 1, nullptr, StopGroupsAtUnload);

} // namespace

void* CreateGroup(std::vector<CAVSyncRecorder::Member> members) {
  const auto group = std::make_shared<CAVSyncRecorder>(std::move(members));
  const std::lock_guard guard(groups.lock);
  groups.byHandle[group.get()] = group;
  return group.get();
}

std::shared_ptr<CAVSyncRecorder> FindGroup(void* handle) {
  const std::lock_guard guard(groups.lock);
  const auto found = groups.byHandle.find(handle);
  return found == groups.byHandle.end() ? nullptr : found->second;
}

void DestroyGroup(void* handle) {
  std::unique_lock guard(groups.lock);
  const auto entry = groups.byHandle.extract(handle);
  guard.unlock();
  if (!entry) return;
  if (CallbackScope::IsInsideAny())
    RunInBackground([group = entry.mapped()] { group->Destroy(); });
  else
    entry.mapped()->Destroy();
}

} // namespace orva
