// These functions key the host's own frames by color, without a device or recorder. A pool of 64 keyers does the work.
// Each keeps its tables and planes for the next frame, and serves one call at a time.
#pragma once

#include "core/api/status.h"
#include "core/overlay/alpha_blender.h"

namespace orva::overlay {

inline constexpr uint32_t PooledKeyers = 64;

// Each pointer may be null. The outputs are only written for a buffer that is keyed.
struct KeyedOutputs {
  uint8_t *alpha = nullptr, *y = nullptr, *cb = nullptr, *cr = nullptr;
  uint8_t* bgra = nullptr;
  uint32_t stride = 0; // stride of all outputs; 0: tightly packed
};

// Both functions work on the caller's thread.
Status CalculateChromaKey(uint32_t keyer, const OverlayBuffer& buffer, const KeyedOutputs& outputs);

// This keys the whole of a YV12 buffer at its own size, in horizontal bands with a thread each. With 0 threads there is
// one for each CPU. The results are those of one thread. A background that has data, of the same size, gets the keyed
// image blended in.
Status CalculateChromaKeyInBands(const OverlayBuffer& buffer, const KeyedOutputs& outputs,
                                 const SourceFrame& background, uint32_t threads);

} // namespace orva::overlay
