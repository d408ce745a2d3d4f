// Frames to blend into, picture files to load, and the comparison with stored pictures.
#pragma once

#include "companions/engine/colour_space.h"
#include "core/overlay.h"
#include "core/status.h"
#include "include/orva.h"
#include "tests/support/patterns.h"

#include <gtest/gtest.h>
#include <string>

namespace orva::test {

inline constexpr Colour Black{0, 0, 0}, White{255, 255, 255}, Grey{128, 128, 128};
inline constexpr Colour Red{220, 30, 30}, Green{30, 220, 30}, Blue{30, 30, 220};
inline constexpr char TestFont[] = "DejaVu Sans";

using Painter = std::function<Colour(int x, int y)>;
inline Painter Plain(Colour colour) {
  return [colour](int, int) { return colour; };
}
Colour Landscape(int x, int y); // smooth, and nowhere the same

// A head and shoulders with soft edges and a cast of the screen's colour, in a picture of 160 x 120.
inline constexpr int StudioWidth = 160, StudioHeight = 120;
Painter Studio(Colour screen);

struct Canvas {
  Canvas(uint32_t colourSpace, int width, int height, const Painter& painter = Plain(Grey))
      : colourSpace(colourSpace),
        width(width),
        height(height),
        bytes(PaintFrame(colourSpace, width, height, painter)) {}

  FrameToBlend Frame() { return {colourSpace, uint32_t(width), uint32_t(height), bytes.data(), bytes.size()}; }
  OverlaySource Source() const { return {colourSpace, bytes.data(), uint32_t(width), uint32_t(height), 0}; }
  RgbPicture Shown() const { return ReadFrame(colourSpace, width, height, bytes); }

  uint32_t colourSpace;
  int width, height;
  std::vector<uint8_t> bytes;
};

// What a frame shows after one blend.
inline RgbPicture Blend(CAVAlphaBlender& overlay, Canvas canvas = {colour::Bgr24, 64, 48}, uint32_t stage = 0,
                        double time = 0) {
  overlay.BlendFrame(canvas.Frame(), nullptr, false, stage, time);
  return canvas.Shown();
}

// Around all pixels that are not of the background's colour; all 0 when there is none.
struct Extent {
  int left = 0, top = 0, width = 0, height = 0;
  bool operator==(const Extent&) const = default;
  friend std::ostream& operator<<(std::ostream& out, const Extent& e) {
    return out << e.width << "x" << e.height << " at " << e.left << "," << e.top;
  }
};
Extent ExtentOf(const RgbPicture& picture, Colour background = Grey);

testing::AssertionResult Shows(const RgbPicture& picture, int x, int y, Colour colour, int tolerance = 4);

// Compares with pictures/<name>.png: no patch of 4 x 4 pixels may differ in its mean by more than the tolerance. A
// picture that fails is written to the folder for temporary files; look at it, and copy it over if it is right.
testing::AssertionResult LooksLike(const RgbPicture& picture, const std::string& name, int tolerance = 6);

// Bytes R, G, B, A, top row first.
struct RgbaPicture {
  RgbaPicture(int width, int height, const Painter& painter, const std::function<int(int x, int y)>& alphaAt = nullptr);

  OverlaySource Source() const { return {colour::Rgba32, bytes.data(), uint32_t(width), uint32_t(height), 0}; }
  std::string Save(const std::string& path, int bitsPerPixel) const; // in the format of the name; answers the path

  int width, height;
  std::vector<uint8_t> bytes;
};
RgbaPicture Logo(int side); // an orange ring with soft edges around a half transparent blue disc

} // namespace orva::test
