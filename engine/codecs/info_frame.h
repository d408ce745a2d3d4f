// An InfoFrame has the color metadata of HDR video, in the form in which devices send them beside it.
#pragma once

#include "engine/api/picture_tags.h"

#include <array>
#include <cstdint>
#include <string>

namespace orva {

struct InfoFrame {
  static constexpr size_t Length = 32;

  static InfoFrame Of(const PictureTags& tags); // as a device would send it with such video
  bool IsHighDynamicRange() const { return HasPq() || HasHlg(); }
  bool HasPq() const;
  bool HasHlg() const;
  // Returns the mastering display and the light levels as x264 and x265 read them, which differ only in the two keys.
  std::string EncoderParameters(const char* displayKey, const char* lightKey) const;

  std::array<uint8_t, Length> bytes = {}; // zeros: there is nothing to say

 private:
  bool HasCurve(uint8_t curve) const;
};

} // namespace orva
