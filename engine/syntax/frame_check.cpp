/*
 * Chooses the checker for a codec, and has helpers for the end of a slice and for escapes.
 */
#include "engine/syntax/frame_check.h"

#include <algorithm>

namespace orva {

std::unique_ptr<FrameCheck> FrameCheck::For(uint32_t codec) {
  return codec == color::H265 ? CheckH265Frames() : codec == color::Mpg2 ? CheckMpeg2Frames() : nullptr;
}

bool MayFollowEnd(Bytes rest) {
  return rest.size() <= MostSurplus || std::ranges::all_of(rest, [](uint8_t byte) { return !byte; });
}

std::vector<uint8_t> WithoutEscapes(Bytes unit) {
  std::vector<uint8_t> bytes;
  bytes.reserve(unit.size());
  int zeros = 0;
  for (const uint8_t byte : unit) {
    // 0 0 3 1 becomes 0 0 1. The dropped 3 also resets the count of zeros.
    const bool isEscape = zeros >= 2 && byte == 3;
    if (!isEscape) bytes.push_back(byte);
    zeros = byte ? 0 : zeros + 1;
  }
  return bytes;
}

} // namespace orva
