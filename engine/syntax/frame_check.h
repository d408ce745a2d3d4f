// Decoders of H.265 show many damaged frames without a complaint, because any bits can be read as a picture. But the
// data of a slice has to end exactly with its last block. So a FrameCheck parses the syntax to the end, without making
// the picture. It needs no other frames for that.
#pragma once

#include "engine/bitstream.h"

#include <memory>

namespace orva {

class FrameCheck {
 public:
  enum class Result {
    Whole,
    Damaged,
    Unknown // it has features that are not parsed, or parameter sets are missing
  };
  static std::unique_ptr<FrameCheck> For(uint32_t codec); // null for others

  virtual ~FrameCheck() = default;
  // This is called for each packet in decode order.
  virtual Result Look(Bytes packet) = 0;
};

std::unique_ptr<FrameCheck> CheckH265Frames();
std::unique_ptr<FrameCheck> CheckMpeg2Frames();

std::vector<uint8_t> WithoutEscapes(Bytes unit); // the emulation prevention bytes

// Some cameras state their slices a few bytes too long. Old data stands there.
inline constexpr size_t MostSurplus = 32;
// Returns whether this may follow the end of a slice. Some encoders fill it up with zeros, to keep a bit rate.
bool MayFollowEnd(Bytes rest);

} // namespace orva
