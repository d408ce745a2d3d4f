// Cameras store a frame as their sensor saw it, and say beside it how it is to be shown. Players of the file show it
// upright; the packets stay as they are.
#pragma once

#include "engine/api/color_space.h"
#include "engine/api/media_types.h"
#include "engine/bitstream.h"

namespace orva {

// Returns square pixels in place of a shape that no video has.
constexpr double PlausiblePixelAspect(double aspect) { return aspect >= 0.25 && aspect <= 4 ? aspect : 1; }

struct FrameShape {
  bool isTransposed = false, isMirrored = false, isUpsideDown = false; // in this order: rows become columns first
  double pixelAspect = 1;                                              // width by height, of the upright frame

  static FrameShape Of(Bytes displayMatrix); // libav's, or empty

  bool IsTurned() const { return isTransposed || isMirrored || isUpsideDown; }
  FrameFormat Upright(FrameFormat stored) const;
  // Both frames are tightly packed YV12 or P010, the first with the stored size.
  void Turn(const uint8_t* stored, uint32_t width, uint32_t height, uint8_t* upright,
            uint32_t colorSpace = color::Yv12) const;
};

} // namespace orva
