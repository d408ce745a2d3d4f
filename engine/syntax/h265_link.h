#pragma once

#include "engine/bitstream.h"

namespace orva::h265 {

// In the middle of a stream, a CRA frame continues the picture order count. Where frames are missing before it, the
// order of all that follow would be wrong. This makes it a BLA frame, which has the same syntax and resets the count,
// but keeps the frames that wait to be shown.
void MarkBrokenLink(std::span<uint8_t> keyFrame);

} // namespace orva::h265
