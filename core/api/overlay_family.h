// These helpers are for the overlay (OSD) exports, which every video source has. After the locator each helper takes
// the export's own arguments in their order. The short forms have the same name as the _EX and _W ones:
//
//   return osd::SetImage(SessionOf(server, n), object, x, y, width, height, fileName, transparency, stage, duration);
//
// Hosts may make these calls for every frame, so they write no log line.
#pragma once

#include "core/api/export.h"
#include "core/overlay/alpha_blender.h"
#include "include/orva/overlay.h"

namespace orva::osd {

using Target = Locator<CAVAlphaBlender>;

Status MoveObject(const Target& target, uint32_t object, int32_t x, int32_t y, uint32_t stage, double duration);

// `Letter` is char or char16_t. `width` and `height` may be null.
template <class Letter>
Status GetTextBoundary(const Target& target, uint32_t object, const Letter* text, const Letter* fontName,
                       uint32_t fontStyle, uint32_t fontSize, uint32_t* width, uint32_t* height);

template <class Letter>
Status SetText(const Target& target, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
               const Letter* text, const Letter* fontName, uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
               uint32_t backgroundColor, uint32_t outlineColor, uint32_t outlineWidth, uint32_t transparency,
               int32_t textX, int32_t textY, uint32_t alignment, uint32_t stage, double duration);

template <class Letter>
Status SetText(const Target& target, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
               const Letter* text, const Letter* fontName, uint32_t fontStyle, uint32_t fontSize, uint32_t textColor,
               uint32_t backgroundColor, uint32_t transparency, int32_t textX, int32_t textY, uint32_t stage,
               double duration) {
  constexpr uint32_t NoOutline = 0;
  return SetText(target, object, x, y, width, height, text, fontName, fontStyle, fontSize, textColor, backgroundColor,
                 NoOutline, NoOutline, transparency, textX, textY, ORVA_TEXT_ALIGN_LEFT, stage, duration);
}

Status SetImage(const Target& target, uint32_t object, int32_t x, int32_t y, int32_t width, int32_t height,
                const char* fileName, uint32_t transparency, uint32_t stage, double duration);

Status SetBuffer(const Target& target, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight,
                 uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride,
                 uint32_t cropX, uint32_t cropY, uint32_t cropWidth, uint32_t cropHeight, uint32_t borderColor,
                 uint32_t borderWidth, uint32_t alpha, uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel,
                 uint32_t removeSpill, int32_t spillThreshold, const uint8_t* mask, uint32_t stage, double duration);

Status SetBuffer(const Target& target, uint32_t object, int32_t x, int32_t y, int32_t targetWidth, int32_t targetHeight,
                 uint32_t colorSpace, const uint8_t* buffer, uint32_t width, uint32_t height, uint32_t stride,
                 uint32_t alpha, uint32_t keyColor, int32_t keyThreshold, uint32_t cleanUpLevel, uint32_t removeSpill,
                 int32_t spillThreshold, const uint8_t* mask, uint32_t stage, double duration);

} // namespace orva::osd
