// What a recorder keeps from recording to recording, and every recording works with. Each part locks itself.
#pragma once

#include "core/overlay/alpha_blender.h"
#include "core/view/snapshot_queue.h"
#include "recording/recorder_callbacks.h"

namespace orva {

struct RecorderParts {
  RecorderCallbacks& callbacks;
  CAVAlphaBlender& overlay;
  SnapshotQueue& snapshots;
  const std::atomic<uint32_t>& noiseRemoval; // on when not 0
};

} // namespace orva
