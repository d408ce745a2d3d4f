// The 64 recorders live from the load of the library to its unload. Exports find them here.
#pragma once

#include "core/api/export.h"
#include "recording/share_recorder.h"

namespace orva {

CAVShareRecorder* FindRecorder(uint32_t record); // null for a number past the pool
inline Locator<CAVShareRecorder> RecorderOf(uint32_t record) {
  static_assert(ORVA_SHARE_RECORDERS == 64);
  return LocateInPool(FindRecorder(record), record, "the recorder number is %u, not 0..63");
}

} // namespace orva
