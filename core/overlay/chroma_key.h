// Chroma keying of the host's own frames, without a device or recorder. The work is done by a pool of 64 keyers, each
// of which keeps its tables and planes for the next frame and serves one call at a time.
#pragma once

#include "core/api/status.h"
#include "core/overlay/alpha_blender.h"

namespace orva::overlay {

inline constexpr uint32_t PooledKeyers = 64;

// Each may be null. They are only written for a buffer that is keyed.
struct KeyedOutputs {
  uint8_t *alpha = nullptr, *y = nullptr, *cb = nullptr, *cr = nullptr;
  uint8_t* bgra = nullptr;
  uint32_t stride = 0; // of all; 0: tightly packed
};

// On the caller's thread. Both return a status.
Status CalculateChromaKey(uint32_t keyer, const OverlayBuffer& buffer, const KeyedOutputs& outputs);

// The whole of a YV12 buffer at its own size, in horizontal bands with a thread each (0: one for each CPU). The
// results are those of one thread. A background that has data, of the same size, gets the keyed image blended in.
Status CalculateChromaKeyInBands(const OverlayBuffer& buffer, const KeyedOutputs& outputs,
                                 const SourceFrame& background, uint32_t threads);

} // namespace orva::overlay
