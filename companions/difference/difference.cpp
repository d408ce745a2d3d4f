// A frame that moves takes the brightness profiles of its columns and rows along, so two searches in one dimension
// find the shift: one pass over the pixels, and only the profiles are kept for the next call.
#include "companions/difference/difference.h"

#include "engine/api/color_space.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace orva {
namespace {

// Says in which byte of a pixel its brightness lies: green represents it in RGB, the high byte in layouts of 16 bits.
uint32_t BrightnessOffset(const ColorSpaceLayout& layout) {
  const Samples samples = layout.planes[0].samples;
  const bool isFirst = samples == Samples::Y || samples == Samples::YCbYCr;
  return (isFirst ? 1 : 2) * layout.BytesPerSample() - 1;
}

using Profile = std::vector<uint32_t>;

template <size_t pixelBytes>
uint32_t AddRow(const uint8_t* __restrict row, uint32_t* __restrict columns, size_t width) {
  uint32_t sum = 0;
  for (size_t x = 0; x < width; ++x) {
    columns[x] += row[x * pixelBytes];
    sum += row[x * pixelBytes];
  }
  return sum;
}

auto RowAdder(uint32_t pixelBytes) {
  switch (pixelBytes) {
    case 1:
      return AddRow<1>;
    case 2:
      return AddRow<2>;
    case 3:
      return AddRow<3>;
    case 4:
      return AddRow<4>;
    default:
      return AddRow<8>;
  }
}

// Returns the mean deviation of the differences from their mean, so that light that changes evenly doesn't count as
// movement. Squares would let a passer-by, who changes a few columns a lot, outweigh the room behind him.
double Mismatch(const Profile& before, const Profile& now, int shift) {
  const size_t count = now.size() - size_t(std::abs(shift));
  const uint32_t *from = before.data() + std::max(0, -shift), *to = now.data() + std::max(0, shift);
  int64_t sum = 0, deviations = 0;
  for (size_t i = 0; i < count; ++i) sum += int64_t(to[i]) - from[i];
  const int64_t mean = sum / int64_t(count);
  for (size_t i = 0; i < count; ++i) deviations += std::abs(int64_t(to[i]) - from[i] - mean);
  return double(deviations) / double(count);
}

float FindShift(const Profile& before, const Profile& now, int wantedReach) {
  if (before.size() != now.size()) return 0;
  const int size = int(now.size()), reach = std::min(wantedReach > 0 ? wantedReach : size / 8, size / 2);
  int best = 0;
  double least = Mismatch(before, now, 0);
  for (int distance = 1; distance <= reach; ++distance) // of equal matches the nearest one wins
    for (const int shift : {distance, -distance})
      if (const double mismatch = Mismatch(before, now, shift); mismatch < least) least = mismatch, best = shift;
  if (least <= 0 || std::abs(best) == reach) return float(best);
  // The lowest point of a parabola through the best match and its neighbours gives the fraction.
  const double left = Mismatch(before, now, best - 1), right = Mismatch(before, now, best + 1);
  const double curvature = left + right - 2 * least;
  return float(curvature > 0 ? best + (left - right) / (2 * curvature) : best);
}

} // namespace

class DiffDetector {
 public:
  explicit DiffDetector(const ColorSpaceLayout& layout) : layout(layout) {}

  void Measure(const uint8_t* frame, uint32_t width, uint32_t height, uint32_t left, uint32_t top, uint32_t regionWidth,
               uint32_t regionHeight) {
    columnsBefore.swap(columns);
    rowsBefore.swap(rows);
    columns.assign(regionWidth, 0);
    rows.resize(regionHeight);
    const bool isBottomUp = IsPackedRgb(layout.code);
    const uint8_t* first = frame + BrightnessOffset(layout);
    const auto addRow = RowAdder(layout.bytesPerPixel);
    for (uint32_t y = 0; y < regionHeight; ++y) {
      const size_t row = isBottomUp ? height - 1 - (top + y) : top + y;
      rows[y] = addRow(first + (row * width + left) * layout.bytesPerPixel, columns.data(), regionWidth);
    }
  }
  float ShiftX(int reach) const { return FindShift(columnsBefore, columns, reach); }
  float ShiftY(int reach) const { return FindShift(rowsBefore, rows, reach); }

 private:
  const ColorSpaceLayout& layout;
  Profile columns, rows, columnsBefore, rowsBefore;
};

bool DIFF_Create(DiffDetector** detector, uint32_t colorSpace) {
  const ColorSpaceLayout* layout = FindColorSpace(colorSpace == color::Mjpg ? color::Yv12 : colorSpace);
  *detector = layout ? new DiffDetector(*layout) : nullptr; // the caller's until DIFF_Release
  return layout != nullptr;
}

bool DIFF_Detect(DiffDetector* detector, const uint8_t* frame, uint32_t width, uint32_t height, uint32_t left,
                 uint32_t top, uint32_t regionWidth, uint32_t regionHeight, float* shiftX, float* shiftY,
                 int32_t reachX, int32_t reachY) {
  if (!detector || !frame || !regionWidth || !regionHeight) return false;
  if (uint64_t(left) + regionWidth > width || uint64_t(top) + regionHeight > height) return false;
  detector->Measure(frame, width, height, left, top, regionWidth, regionHeight);
  if (shiftX) *shiftX = detector->ShiftX(reachX);
  if (shiftY) *shiftY = detector->ShiftY(reachY);
  return true;
}

void DIFF_Release(DiffDetector* detector) { delete detector; }

} // namespace orva
