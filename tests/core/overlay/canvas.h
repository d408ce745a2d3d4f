// This has frames to blend into, image files to load, and the comparison with stored images.
#pragma once

#include "core/api/status.h"
#include "core/overlay/alpha_blender.h"
#include "engine/api/color_space.h"
#include "tests/support/patterns.h"

#include <gtest/gtest.h>
#include <string>

namespace orva::test {

inline constexpr Color Black{0, 0, 0}, White{255, 255, 255}, Gray{128, 128, 128};
inline constexpr Color Red{220, 30, 30}, Green{30, 220, 30}, Blue{30, 30, 220};
inline constexpr char TestFont[] = "DejaVu Sans";

using Painter = std::function<Color(int x, int y)>;
inline Painter Plain(Color color) {
  return [color](int, int) { return color; };
}
Color Landscape(int x, int y); // its colors change smoothly, and are nowhere the same

// The studio shows a head and shoulders with soft edges and a cast of the screen's color, in an image of 160 x 120.
inline constexpr int StudioWidth = 160, StudioHeight = 120;
Painter Studio(Color screen);

struct Canvas {
  Canvas(uint32_t colorSpace, int width, int height, const Painter& painter = Plain(Gray))
      : colorSpace(colorSpace), width(width), height(height), bytes(PaintFrame(colorSpace, width, height, painter)) {}

  SourceFrame Frame() { return {colorSpace, uint32_t(width), uint32_t(height), bytes.data(), uint32_t(bytes.size())}; }
  OverlaySource Source() const { return {colorSpace, bytes.data(), uint32_t(width), uint32_t(height), 0}; }
  RgbFrame Shown() const { return ReadFrame(colorSpace, width, height, bytes); }

  uint32_t colorSpace;
  int width, height;
  std::vector<uint8_t> bytes;
};

// Returns what a frame shows after one blend.
inline RgbFrame Blend(CAVAlphaBlender& overlay, Canvas canvas = {color::Bgr24, 64, 48}, uint32_t stage = 0,
                      double time = 0) {
  overlay.BlendFrame(canvas.Frame(), nullptr, false, stage, time);
  return canvas.Shown();
}

// The extent surrounds all pixels that are not of the background's color, and is all 0 when there are none.
struct Extent {
  int left = 0, top = 0, width = 0, height = 0;
  bool operator==(const Extent&) const = default;
  friend std::ostream& operator<<(std::ostream& out, const Extent& e) {
    return out << e.width << "x" << e.height << " at " << e.left << "," << e.top;
  }
};
Extent ExtentOf(const RgbFrame& image, Color background = Gray);

testing::AssertionResult Shows(const RgbFrame& image, int x, int y, Color color, int tolerance = 4);

// Compares with images/<name>.png: no patch of 4 x 4 pixels may differ in its mean by more than the tolerance. An image
// that fails is written to the directory for temporary files; look at it, and copy it over if it is right.
testing::AssertionResult LooksLike(const RgbFrame& image, const std::string& name, int tolerance = 6);

// The pixels are bytes R, G, B, A, top row first.
struct RgbaImage {
  RgbaImage(int width, int height, const Painter& painter, const std::function<int(int x, int y)>& alphaAt = nullptr);

  OverlaySource Source() const { return {color::Rgba32, bytes.data(), uint32_t(width), uint32_t(height), 0}; }
  std::string Save(const std::string& path, int bitsPerPixel) const; // in the format of the name; returns the path

  int width, height;
  std::vector<uint8_t> bytes;
};
RgbaImage Logo(int side); // draws an orange ring with soft edges around a half transparent blue circle

} // namespace orva::test
