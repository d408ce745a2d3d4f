// The layouts that cameras send and that can be converted.
#pragma once

#include "engine/libav_frame.h"

namespace orva {

struct CameraLayout {
  uint32_t fourCc;        // as Video4Linux names it
  uint32_t colorSpace;    // what hosts are told: the layout itself, or the nearest that they know
  AVPixelFormat format;   // NONE: JPEG or H.264
  bool hasVFirst = false; // the V plane lies before the U plane
};
const CameraLayout* FindCameraLayout(uint32_t fourCc);
// RGB of a few bits looks worse than all others, H.264 needs every frame, and not every width suits planes.
bool IsLastChoice(const CameraLayout& layout, uint32_t width);

} // namespace orva
