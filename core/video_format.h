// The video format by which hosts and encoder settings name a compressed stream; the inverse of StreamFourCc.
#pragma once

#include "core/encoder.h"

namespace orva {

// That of H.264 for a codec that has none.
constexpr uint32_t VideoFormatOf(uint32_t fourCc) {
  if (fourCc == color::Mpg2) return video::Mpeg2;
  if (fourCc == color::Av01) return video::Av1;
  return fourCc == color::H265 ? video::H265 : video::H264;
}

} // namespace orva
