// Puts a frame into a canvas as the settings of a display say.
#pragma once

#include "engine/libav_frame.h"
#include "platform/window_painter.h"

#include <array>
#include <vector>

namespace orva {

// These are brightness, contrast, hue, saturation and sharpness under their property numbers, each 0..255.
struct PictureControls {
  enum Property { Brightness, Contrast, Hue, Saturation, Sharpness, Count };
  static constexpr uint32_t Neutral = 128, Highest = 255;
  std::array<uint32_t, Count> values = {Neutral, Neutral, Neutral, Neutral, Neutral};

  bool Get(uint32_t property, uint32_t* value) const;
  bool Set(uint32_t property, uint32_t value);
  static bool GetRange(uint32_t property, uint32_t* low, uint32_t* high, uint32_t* standard);
  bool operator==(const PictureControls&) const = default;
};

struct DisplaySettings {
  Rect region = {}; // part of the frame that is shown; width 0 = all
  bool mirrorHorizontally = false, mirrorVertically = false;
  // With neither of these two the frame fills the window. Else it keeps a shape between black borders: a ratio of
  // x << 12 | y stands for x : y, any other for the frame's own shape.
  bool keepsShape = false;
  uint32_t aspectRatio = 0;
  double pixelAspect = 1; // width by height
  PictureControls controls;
};

// Returns the part of the frame that the settings show.
LibavFrame ShownPart(const LibavFrame& frame, const DisplaySettings& settings);
// Applies all controls but the sharpness to pixels of the bytes B, G, R, A.
void AdjustColors(const PictureControls& controls, uint8_t* pixels, size_t count);

// A FrameDrawer keeps its tables and rows for the next frame, so only one thread at a time may use it.
class FrameDrawer {
 public:
  bool Draw(const LibavFrame& frame, const DisplaySettings& settings, const platform::Canvas& canvas);

 private:
  void Sharpen(const platform::Canvas& canvas, const Rect& area, uint32_t sharpness);

  FrameScaler scaler;
  std::vector<uint8_t> rowAbove, rowHere; // as they were before they were sharpened
};

} // namespace orva
