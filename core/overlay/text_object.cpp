/*
 * Turns a host's request for a text into pixels in two steps. DesignText gathers the text, its
 * look and its area into a TextDesign, with null strings as empty ones and colors in the
 * platform's form. RenderText then measures the sides that are still 0, draws the text, and adds
 * the result to a layer as a new frame. The only state kept between calls is a pair of flags that
 * limit two log messages to one each.
 */
#include "core/overlay/text_object.h"

#include "core/api/failure.h"
#include "core/api/status.h"
#include "core/runtime/log.h"
#include "include/orva/overlay.h"

#include <algorithm>
#include <atomic>
#include <cmath>

namespace orva::overlay {
namespace {

// A wide outline is slow, because it takes a stroke for every pixel of its width.
constexpr uint32_t MaxOutlineWidth = 255;
// Stands for each case in which a text gives no pixels: no font, a box that is too large, or a
// failed drawing.
constexpr Status NoBitmap = status::End;

// The two alphas are multiplied, so `transparency` works as an opacity: the lower it is, the less
// of the color remains.
platform::Color FromArgb(uint32_t color, uint32_t transparency) {
  const uint8_t alpha = DivideBy255((color >> 24) * AsAlpha(transparency));
  return {alpha, uint8_t(color >> 16), uint8_t(color >> 8), uint8_t(color)};
}

// Red is in the lowest byte here: 0xFF0000FF is an opaque red, which FromArgb would read as blue.
platform::Color FromAbgr(uint32_t color) {
  return {uint8_t(color >> 24), uint8_t(color), uint8_t(color >> 8), uint8_t(color >> 16)};
}

// Unknown values count as the near side instead of being refused.
platform::TextAlignment AlignmentOf(uint32_t alignment) {
  if (alignment == ORVA_TEXT_ALIGN_CENTER) return platform::TextAlignment::Center;
  return alignment == ORVA_TEXT_ALIGN_RIGHT ? platform::TextAlignment::Far : platform::TextAlignment::Near;
}

// 0xFFFFFF looks like white, but its alpha is 0. As a host may also fade a text out so, it is said only once.
void LogInvisibleLetters(const OverlayText& text, const OverlayTextLook& look) {
  static std::atomic<bool> hasLogged = false;
  const bool hasText = text.text && text.text[0] && look.transparency;
  // An outline alone can show the letters, but only with both a width and an alpha above 0.
  const bool isVisible = look.textColor >> 24 || (look.outlineWidth && look.outlineColor >> 24);
  // The exchange stands last, so the flag is set only when there is something to log.
  if (hasText && !isVisible && !hasLogged.exchange(true))
    WriteLog("The letters of an overlay can't be seen, because the alpha of their color %08X is 0: white is FFFFFFFF",
             look.textColor);
}

// Blanks on a box of a given size are a way to draw that box.
bool NeedsFonts(const TextDesign& design) {
  // A side of 0 has to be measured, and that takes a font even for blanks.
  return !design.box.width || !design.box.height || design.line.text.find_first_not_of(" \n") != std::string::npos;
}

void LogMissingFont(char32_t letter) {
  static std::atomic<bool> hasLogged = false;
  if (letter && !hasLogged.exchange(true))
    WriteLog("Overlay texts show boxes in place of letters, because no font for U+%04X is installed", uint32_t(letter));
}

} // namespace

Status CheckFonts() {
  return platform::HasFonts() ? status::Success : Fail(NoBitmap, "no font is installed, so no text can be shown");
}

bool IsValidStyle(const OverlayText& text) {
  return IsInRange("the font style", text.fontStyle, 0, ORVA_FONT_STRIKEOUT);
}
bool IsValidLook(const OverlayTextLook& look) {
  return IsInRange("the outline width", look.outlineWidth, 0, MaxOutlineWidth);
}

platform::TextLine LineOf(const OverlayText& text, double pixelAspect) {
  const auto has = [&](uint32_t style) { return (text.fontStyle & style) != 0; };
  return {text.text ? text.text : "",
          text.fontName ? text.fontName : "",
          text.fontSize,
          has(ORVA_FONT_BOLD),
          has(ORVA_FONT_ITALIC),
          has(ORVA_FONT_UNDERLINE),
          has(ORVA_FONT_STRIKEOUT),
          pixelAspect};
}

// A negative side becomes 0, which RenderText measures: an area of -1 x 40 gives a box that is 40
// high and as wide as its text.
TextDesign DesignText(const SignedRect& area, const OverlayText& text, const OverlayTextLook& look,
                      double pixelAspect) {
  LogInvisibleLetters(text, look);
  return {LineOf(text, pixelAspect),
          {.width = uint32_t(std::max(area.width, 0)),
           .height = uint32_t(std::max(area.height, 0)),
           .textX = look.textX,
           .textY = look.textY,
           .alignment = AlignmentOf(look.alignment),
           .text = FromArgb(look.textColor, look.transparency),
           .background = FromArgb(look.backgroundColor, look.transparency),
           .outline = FromAbgr(look.outlineColor),
           .outlineWidth = look.outlineWidth}};
}

Status RenderText(const TextDesign& design, Layer* layer) {
  if (NeedsFonts(design))
    if (const Status result = CheckFonts(); result != status::Success) return result;
  // Measured sides go into a copy, because the design must stay comparable with other requests.
  platform::TextBox box = design.box;
  if (!box.width || !box.height) {
    const platform::TextSize measured = platform::MeasureText(design.line);
    // The outline is as wide as it is high on the screen, so its columns depend on the pixel
    // aspect, which must be above 0. A width of 3 at an aspect of 2 adds 2 columns (1.5 rounded
    // up), but 3 rows.
    if (!box.width) box.width = measured.width + uint32_t(std::ceil(box.outlineWidth / design.line.pixelAspect));
    if (!box.height) box.height = measured.height + box.outlineWidth;
  }
  if (!box.width || !box.height) return status::Success;
  // This comes before the drawing, which needs memory for the whole box.
  if (!FitsInObject(box.width, box.height))
    return Fail(NoBitmap, "a text of %d x %d is too large for an overlay", box.width, box.height);
  const platform::TextImage drawn = platform::DrawText(design.line, box);
  if (drawn.pixels.empty()) return Fail(NoBitmap, "a text of %d x %d could not be drawn", box.width, box.height);
  LogMissingFont(drawn.letterWithoutFont);

  // Nothing above changes the layer, so a failure leaves it as it was.
  StoredImage& image = layer->frames.emplace_back();
  image.Reserve(int(box.width), int(box.height), ColorModel::Rgb);
  // The rows follow each other without padding: 320 pixels take 1280 bytes.
  Split({.topRow = drawn.pixels.data(), .stride = image.Width() * 4, .bytesPerPixel = 4, .isBlueFirst = false}, image);
  layer->box = image.Whole();
  layer->canBeMadeAgain = true;
  return status::Success;
}

} // namespace orva::overlay
