#pragma once

#include "engine/bitstream.h"

namespace orva {

// Frames may be shown before a key frame and decoded after it. In a closed GOP they need nothing older. In an open one
// they refer to frames before the key frame.
bool BeginsClosedGop(uint32_t codec, Bytes keyFrame);

} // namespace orva
