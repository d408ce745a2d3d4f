// The common conversions and resizes run on libyuv and the primitives, up to ten times faster than on libswscale, which
// does all others. No byte is read or written beside the two frames.
#pragma once

#include "engine/libav_frame.h"

#include <optional>

namespace orva {

// Returns the format and size of the next frame on the way from `from` to `to`, without planes: those of `to` on the
// last step. It is empty when libswscale has to go the rest of the way.
std::optional<LibavFrame> NextFastStep(const LibavFrame& from, const LibavFrame& to);
// `to` is what NextFastStep described. A step changes either the format or the size.
bool TakeFastStep(const LibavFrame& from, const LibavFrame& to);

// Changes the colors of a YCbCr frame, in place, so that they show the same by another matrix.
void ChangeMatrix(const LibavFrame& frame, Matrix to);
bool CanChangeMatrix(AVPixelFormat format); // those of 8 bits

} // namespace orva
