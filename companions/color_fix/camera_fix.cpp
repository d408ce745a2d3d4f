#include "companions/color_fix/color_fix.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace orva {
namespace {

constexpr uint32_t GreatestStrength = 20;
constexpr int16_t Middle = 128, Lowest = 16, HighestLuma = 235, HighestChroma = 240;

// Moves a sample away from the middle. All values have 16 bits, so that the compiler takes eight samples at a time.
struct Stretch {
  int16_t gain; // what is added, in 256ths of the distance from the middle
  int16_t highest;

  uint8_t operator()(uint8_t sample) const {
    const int16_t added = int16_t(int16_t((sample - Middle) * gain + 128) >> 8);
    return uint8_t(std::min(std::max(int16_t(sample + added), Lowest), highest));
  }
};

int16_t Gain(uint32_t strength, uint32_t percentPerStep) {
  return int16_t(std::min(strength, GreatestStrength) * percentPerStep * 256 / 100);
}
Stretch Contrast(uint32_t strength) { return {Gain(strength, 1), HighestLuma}; }
Stretch Saturation(uint32_t strength) { return {Gain(strength, 3), HighestChroma}; }

// The loops work in place: a loop over two pointers would be left to scalar code just when they are the same.
uint8_t* RowToChange(const uint8_t* from, uint32_t stride, uint8_t* to, uint32_t toStride, size_t row, size_t bytes) {
  from += row * stride, to += row * toStride;
  if (from != to) std::memcpy(to, from, bytes);
  return to;
}

void StretchPlane(size_t width, size_t height, const uint8_t* from, uint32_t stride, uint8_t* to, uint32_t toStride,
                  Stretch stretch) {
  for (size_t y = 0; y < height; ++y) {
    uint8_t* row = RowToChange(from, stride, to, toStride, y, width);
    for (size_t x = 0; x < width; ++x) row[x] = stretch(row[x]);
  }
}

} // namespace

int qvmf_ccvt_yv12_camera(uint32_t width, uint32_t height, const uint8_t* y, const uint8_t* u, const uint8_t* v,
                          uint32_t yStride, uint32_t uStride, uint32_t vStride, uint8_t* toY, uint8_t* toU,
                          uint8_t* toV, uint32_t toYStride, uint32_t toUStride, uint32_t toVStride, uint32_t strength) {
  if (!y || !u || !v || !toY || !toU || !toV || width % 2 || height % 2) return 0;
  StretchPlane(width, height, y, yStride, toY, toYStride, Contrast(strength));
  StretchPlane(width / 2, height / 2, u, uStride, toU, toUStride, Saturation(strength));
  StretchPlane(width / 2, height / 2, v, vStride, toV, toVStride, Saturation(strength));
  return 1;
}

int qvmf_ccvt_yuy2_camera(uint32_t width, uint32_t height, const uint8_t* from, uint32_t stride, uint8_t* to,
                          uint32_t toStride, uint32_t strength) {
  if (!from || !to || width % 2) return 0;
  const Stretch contrast = Contrast(strength), saturation = Saturation(strength);
  for (size_t y = 0; y < height; ++y) {
    uint8_t* row = RowToChange(from, stride, to, toStride, y, size_t(width) * 2);
    for (size_t x = 0; x < width; ++x) {
      row[2 * x] = contrast(row[2 * x]);
      row[2 * x + 1] = saturation(row[2 * x + 1]);
    }
  }
  return 1;
}

} // namespace orva
