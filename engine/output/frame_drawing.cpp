#include "engine/output/frame_drawing.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace orva {
namespace {

using platform::Canvas;
constexpr size_t PixelBytes = Canvas::PixelBytes;

uint32_t* PixelsAt(const Canvas& canvas, uint32_t x, uint32_t y) {
  return reinterpret_cast<uint32_t*>(canvas.At(x, y));
}

Rect PlaceInCanvas(const LibavFrame& view, const DisplaySettings& settings, const Canvas& canvas) {
  if (!settings.keepsShape && !settings.aspectRatio) return {0, 0, canvas.width, canvas.height};
  const uint32_t x = settings.aspectRatio >> 12, y = settings.aspectRatio & 0xFFF;
  const double shape = x && y ? double(x) / y : settings.pixelAspect * view.width / view.height;
  const double exactWidth = std::min<double>(canvas.width, canvas.height * shape);
  const uint32_t width = std::max(1u, uint32_t(std::lround(exactWidth)));
  const uint32_t height = std::clamp(uint32_t(std::lround(exactWidth / shape)), 1u, canvas.height);
  return {(canvas.width - width) / 2, (canvas.height - height) / 2, width, height};
}

LibavFrame DescribeArea(const Canvas& canvas, const Rect& area, bool isUpsideDown) {
  LibavFrame view;
  view.format = AV_PIX_FMT_BGRA;
  view.width = area.width;
  view.height = area.height;
  view.planes[0] = canvas.At(area.x, isUpsideDown ? area.y + area.height - 1 : area.y);
  view.strides[0] = isUpsideDown ? -int(canvas.Stride()) : int(canvas.Stride());
  view.isPadded = true;
  return view;
}

void BlackenBorders(const Canvas& canvas, const Rect& area) {
  constexpr uint32_t OpaqueBlack = 0xFF000000;
  const uint32_t right = area.x + area.width;
  for (uint32_t y = 0; y < canvas.height; ++y) {
    const bool isFrameRow = y >= area.y && y < area.y + area.height;
    std::fill_n(PixelsAt(canvas, 0, y), isFrameRow ? area.x : right, OpaqueBlack);
    std::fill_n(PixelsAt(canvas, right, y), canvas.width - right, OpaqueBlack);
  }
}

// A ColorMatrix has brightness, contrast, hue and saturation as one matrix over B, G, R.
class ColorMatrix {
 public:
  explicit ColorMatrix(const PictureControls& controls) {
    constexpr double Neutral = PictureControls::Neutral;
    constexpr double Luma[3] = {0.114, 0.587, 0.299}, BlueSpan = 1.772, RedSpan = 1.402;
    const auto& values = controls.values;
    const double contrast = values[PictureControls::Contrast] / Neutral;
    const double saturation = contrast * values[PictureControls::Saturation] / Neutral;
    const double angle = (values[PictureControls::Hue] - Neutral) / Neutral * std::numbers::pi;
    const double cosine = saturation * std::cos(angle), sine = saturation * std::sin(angle);
    for (int in = 0; in < 3; ++in) { // one primary to luma and chroma, turned and scaled, and back
      const double u = ((in == 0) - Luma[in]) / BlueSpan, v = ((in == 2) - Luma[in]) / RedSpan;
      const double y = contrast * Luma[in];
      const double blue = y + BlueSpan * (u * cosine - v * sine), red = y + RedSpan * (u * sine + v * cosine);
      const double out[3] = {blue, (y - Luma[0] * blue - Luma[2] * red) / Luma[1], red};
      for (int k = 0; k < 3; ++k) factors[k][in] = int(std::lround(out[k] * One));
    }
    offset = int((values[PictureControls::Brightness] - Neutral + 0.5) * One);
    changesNothing = std::all_of(values.begin(), values.begin() + PictureControls::Sharpness,
                                 [](uint32_t value) { return value == PictureControls::Neutral; });
  }

  void Apply(uint8_t* pixel, size_t count) const {
    if (changesNothing) return;
    for (; count; --count, pixel += PixelBytes) {
      const int blue = pixel[0], green = pixel[1], red = pixel[2];
      for (int k = 0; k < 3; ++k) {
        const int sum = factors[k][0] * blue + factors[k][1] * green + factors[k][2] * red + offset;
        pixel[k] = uint8_t(std::clamp(sum / One, 0, 255));
      }
    }
  }

 private:
  static constexpr int One = 4096;
  int factors[3][3], offset;
  bool changesNothing;
};

} // namespace

bool PictureControls::Get(uint32_t property, uint32_t* value) const {
  if (property >= Count) return false;
  *value = values[property];
  return true;
}

bool PictureControls::Set(uint32_t property, uint32_t value) {
  if (property >= Count || value > Highest) return false;
  values[property] = value;
  return true;
}

bool PictureControls::GetRange(uint32_t property, uint32_t* low, uint32_t* high, uint32_t* standard) {
  if (property >= Count) return false;
  *low = 0;
  *high = Highest;
  *standard = Neutral;
  return true;
}

LibavFrame ShownPart(const LibavFrame& frame, const DisplaySettings& settings) {
  const Rect& region = settings.region;
  if (!region.width || !region.height || region.x >= frame.width || region.y >= frame.height) return frame;
  return CropFrame(frame, region.x, region.y, region.width, region.height);
}

void AdjustColors(const PictureControls& controls, uint8_t* pixels, size_t count) {
  ColorMatrix(controls).Apply(pixels, count);
}

bool FrameDrawer::Draw(const LibavFrame& frame, const DisplaySettings& settings, const Canvas& canvas) {
  const LibavFrame part = ShownPart(frame, settings);
  const Rect area = PlaceInCanvas(part, settings, canvas);
  if (!scaler.Convert(part, DescribeArea(canvas, area, settings.mirrorVertically))) return false;
  const ColorMatrix colors(settings.controls);
  for (uint32_t y = area.y; y < area.y + area.height; ++y) {
    uint32_t* row = PixelsAt(canvas, area.x, y);
    if (settings.mirrorHorizontally) std::reverse(row, row + area.width);
    colors.Apply(canvas.At(area.x, y), area.width);
  }
  Sharpen(canvas, area, settings.controls.values[PictureControls::Sharpness]);
  BlackenBorders(canvas, area);
  return true;
}

// Moves each pixel away from the mean of its four neighbours, or towards it below the neutral value.
void FrameDrawer::Sharpen(const Canvas& canvas, const Rect& area, uint32_t sharpness) {
  constexpr int Neutral = PictureControls::Neutral;
  const int amount = int(sharpness) - Neutral;
  if (!amount) return;
  const size_t bytes = area.width * PixelBytes;
  const uint8_t* first = canvas.At(area.x, area.y);
  rowAbove.assign(first, first + bytes);
  for (uint32_t y = area.y; y + 1 < area.y + area.height; ++y) {
    uint8_t* row = canvas.At(area.x, y);
    rowHere.assign(row, row + bytes);
    const uint8_t *above = rowAbove.data(), *here = rowHere.data(), *below = row + canvas.Stride();
    for (size_t i = PixelBytes; i + PixelBytes < bytes; ++i) {
      const int detail = 4 * here[i] - here[i - PixelBytes] - here[i + PixelBytes] - above[i] - below[i];
      row[i] = uint8_t(std::clamp(here[i] + detail * amount / (4 * Neutral), 0, 255));
    }
    rowAbove.swap(rowHere);
  }
}

} // namespace orva
