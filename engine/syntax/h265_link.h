#pragma once

#include "engine/bitstream.h"

namespace orva::h265 {

// In the middle of a stream, a "clean random access" frame goes on counting from the frames before it. Where frames are
// missing there, the order of all that follows would be wrong. This makes it a "broken link" frame, which has the same
// syntax, and must not discard the frames that wait to be shown.
void MarkBrokenLink(std::span<uint8_t> keyFrame);

} // namespace orva::h265
