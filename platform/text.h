// Draws lines of text as images, in any installed font and any script. Any thread may use this.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace orva::platform {

bool HasFonts(); // Without any font, texts have no defined size.

struct TextLine {
  std::string text;     // UTF-8; invalid bytes show as U+FFFD
  std::string fontName; // the font family's; an unknown one gives the system's sans-serif font
  uint32_t points = 0;  // at 96 dots an inch
  bool isBold = false, isItalic = false, isUnderlined = false, isStruckOut = false;
  double pixelAspect = 1; // width by height, where it is shown: the letters keep their shape there

  bool operator==(const TextLine&) const = default;
};

struct TextSize {
  uint32_t width = 0, height = 0; // pixels that hold the whole text, strokes that reach beyond the line included
};
TextSize MeasureText(const TextLine& line);

struct Color {
  uint8_t alpha = 0, red = 0, green = 0, blue = 0;

  bool operator==(const Color&) const = default;
};

enum class TextAlignment { Near, Center, Far };

struct TextBox {
  uint32_t width = 0, height = 0;
  int32_t textX = 0, textY = 0;                  // how far the text is moved from where its alignment puts it
  TextAlignment alignment = TextAlignment::Near; // where the text lies in the box
  Color text, background, outline;
  uint32_t outlineWidth = 0; // the width of a stroke along the edge of the letters: half of it shows around them

  bool operator==(const TextBox&) const = default;
};

struct TextImage {
  std::vector<uint8_t> pixels;    // bytes R, G, B, A, the top row first, and width * 4 bytes a row
  char32_t letterWithoutFont = 0; // one that shows as a box, because no installed font has it
};

// Draws the outline, the background over it and the text on top. Emoji keep their own colors and get no outline. There
// are no pixels when the box could not be made.
TextImage DrawText(const TextLine& line, const TextBox& box);

} // namespace orva::platform
