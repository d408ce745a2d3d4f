// A host asks these things of an overlay object. The fields stand in the order in which the exports take them, and
// include/orva/overlay.h describes them.
#pragma once

#include "engine/api/media_types.h"

#include <cstdint>

namespace orva {

struct OverlayShowing {
  uint32_t stage = 0;
  double duration = 0; // seconds from the first frame that the object meets; 0: without end
};

// A null text or font name counts as an empty one.
template <class Letter>
struct OverlayTextOf {
  const Letter* text;
  const Letter* fontName;
  uint32_t fontStyle, fontSize;
};
using OverlayText = OverlayTextOf<char>;      // UTF-8
using OverlayTextW = OverlayTextOf<char16_t>; // UTF-16

struct OverlayTextLook {
  uint32_t textColor = 0xFFFFFFFF, backgroundColor = 0; // 0xAARRGGBB
  uint32_t outlineColor = 0, outlineWidth = 0;          // 0xAABBGGRR
  uint32_t transparency = 255;
  int32_t textX = 0, textY = 0;
  uint32_t alignment = 0;
};

struct OverlaySource {
  uint32_t colorSpace = 0;
  const uint8_t* data = nullptr;
  uint32_t width = 0, height = 0, stride = 0;
};

struct OverlayBorder {
  uint32_t color = 0, width = 0; // 0x00BBGGRR
};

struct ChromaKey {
  static constexpr uint32_t None = 0xFFFFFFFF;

  uint32_t color = None; // 0x00BBGGRR
  int32_t threshold = 0;
  uint32_t cleanUpLevel = 0, removeSpill = 0;
  int32_t spillThreshold = 0;
};

struct OverlayBuffer {
  SignedRect target;
  OverlaySource source;
  Rect crop = {};
  OverlayBorder border = {};
  uint32_t alpha = 255;
  ChromaKey key = {};
  const uint8_t* mask = nullptr; // a byte for each pixel of the target; 255 hides it
};

} // namespace orva
