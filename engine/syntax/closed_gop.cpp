/*
 * Looks in the units of a key frame for the mark of a closed GOP, and returns false if there is
 * none.
 */
#include "engine/syntax/closed_gop.h"

#include "engine/api/color_space.h"

bool orva::BeginsClosedGop(uint32_t codec, Bytes keyFrame) {
  constexpr uint8_t H265IdrWithLeading = 19, MpegGroup = 0xB8, MpegClosed = 0x40;
  if (codec == color::H264) return IsKeyFrame(codec, keyFrame);
  for (Bytes unit = NextUnit(keyFrame); !unit.empty(); unit = NextUnit(keyFrame)) {
    if (codec == color::H265 && unit[0] >> 1 == H265IdrWithLeading) return true;
    // The time code takes 25 bits behind the first byte, so the flag is the second bit of unit[4].
    if (codec == color::Mpg2 && unit[0] == MpegGroup) return unit.size() > 4 && unit[4] & MpegClosed;
  }
  return false;
}
