// The layouts that cameras send and that can be converted.
#pragma once

#include "engine/libav_frame.h"

namespace orva {

struct CameraLayout {
  uint32_t fourCc;        // as Video4Linux names it
  uint32_t colorSpace;    // what hosts are told: the layout itself, or the nearest that they know
  AVPixelFormat format;   // NONE: compressed
  bool hasVFirst = false; // the V plane lies before the U plane
  bool needsEveryFrame = false;
};
const CameraLayout* FindCameraLayout(uint32_t fourCc);

} // namespace orva
