// The 64 recorders, which live from the load of the library to its unload, and the way from an export to one of them.
#pragma once

#include "core/api/export.h"
#include "recording/share_recorder.h"

namespace orva {

CAVShareRecorder* FindRecorder(uint32_t record); // null for a number past the pool
inline Locator<CAVShareRecorder> RecorderOf(uint32_t record) { return LocateInPool(FindRecorder(record), record); }

} // namespace orva
