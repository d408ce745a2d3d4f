// The synchronized groups that the host has created. A group's handle is its address.
#pragma once

#include "recording/sync_recorder.h"

namespace orva {

void* CreateGroup(std::vector<CAVSyncRecorder::Member> members);
std::shared_ptr<CAVSyncRecorder> FindGroup(void* handle); // null for what is no group, or no longer
// Waits for the group's file, but not inside a callback: there the group ends in the background.
void DestroyGroup(void* handle);

} // namespace orva
