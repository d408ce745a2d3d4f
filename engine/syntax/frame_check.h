// Decoders of H.265 show many a damaged frame without a word: they take whatever bits there are for a picture. But the
// data of a slice has to end with its last block, to the bit. So a FrameCheck follows the syntax to the end, and leaves
// out the picture itself. Frames don't depend on each other in this.
#pragma once

#include "engine/bitstream.h"

#include <memory>

namespace orva {

class FrameCheck {
 public:
  enum class Result {
    Whole,
    Damaged,
    Unknown // It has something that is not followed, or parameter sets are missing.
  };
  static std::unique_ptr<FrameCheck> For(uint32_t codec); // null for others

  virtual ~FrameCheck() = default;
  // This is called for each packet in decode order.
  virtual Result Look(Bytes packet) = 0;
};

std::unique_ptr<FrameCheck> CheckH265Frames();
std::unique_ptr<FrameCheck> CheckMpeg2Frames();

std::vector<uint8_t> WithoutEscapes(Bytes unit); // which keep start codes out of it

// Some cameras state their slices a few bytes too long. Old data stands there.
inline constexpr size_t MostSurplus = 32;
// Returns whether this may follow the end of a slice. Some encoders fill it up with zeros, to keep a bit rate.
bool MayFollowEnd(Bytes rest);

} // namespace orva
