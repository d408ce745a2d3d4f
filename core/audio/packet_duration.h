#pragma once

#include "core/audio/pcm.h"

namespace orva {

// Returns how long a packet of this codec plays. PCM counts as one.
int64_t DurationOfPacket(Bytes packet, uint32_t codec, const PcmFormat& format);

} // namespace orva
