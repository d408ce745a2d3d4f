// A frame that moves takes the brightness profiles of its columns and rows along, so two searches in one dimension
// find the shift. Somebody who walks by changes the profiles, too, so the picture then shows whether it has moved.
#include "companions/difference/difference.h"

#include "engine/api/color_space.h"

#include <algorithm>
#include <cmath>
#include <utility>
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
uint32_t AddRow(const uint8_t* __restrict row, uint32_t* __restrict columns, uint8_t* __restrict kept, size_t width) {
  uint32_t sum = 0;
  for (size_t x = 0; x < width; ++x) {
    const uint8_t level = row[x * pixelBytes];
    columns[x] += level;
    kept[x] = level;
    sum += level;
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
    std::swap(before, now);
    now.columns.assign(regionWidth, 0);
    now.rows.resize(regionHeight);
    now.levels.resize(size_t(regionWidth) * regionHeight);
    const bool isBottomUp = IsPackedRgb(layout.code);
    const uint8_t* first = frame + BrightnessOffset(layout);
    const auto addRow = RowAdder(layout.bytesPerPixel);
    for (uint32_t y = 0; y < regionHeight; ++y) {
      const size_t row = isBottomUp ? height - 1 - (top + y) : top + y;
      now.rows[y] = addRow(first + (row * width + left) * layout.bytesPerPixel, now.columns.data(),
                           &now.levels[size_t(y) * regionWidth], regionWidth);
    }
  }
  std::pair<float, float> Shift(int reachX, int reachY) const {
    if (before.columns.size() != now.columns.size() || before.rows.size() != now.rows.size()) return {};
    const float x = FindShift(before.columns, now.columns, reachX), y = FindShift(before.rows, now.rows, reachY);
    return HasStayed(int(std::lround(x)), int(std::lround(y))) ? std::pair(0.f, 0.f) : std::pair(x, y);
  }

 private:
  struct Picture {
    Profile columns, rows;
    std::vector<uint8_t> levels;
  };

  // Each part of the picture that has detail tells whether it fits better where it was, or with the shift. A camera
  // that moves takes nearly all of them along, while many can move in front of one that doesn't. A flat part tells
  // nothing, such as a black edge, into which the shift would only have brought what lies beside it.
  bool HasStayed(int shiftX, int shiftY) const {
    constexpr int Parts = 8, MovingForEachStill = 4;
    constexpr double Clearly = 0.5;
    if (!shiftX && !shiftY) return false;
    int still = 0, moving = 0;
    for (int part = 0; part < Parts * Parts; ++part) {
      const auto [stayed, moved, detail] = CompareForPart(part % Parts, part / Parts, Parts, shiftX, shiftY);
      still += stayed < Clearly * std::min(moved, detail);
      moving += moved < Clearly * std::min(stayed, detail);
    }
    return still > 1 && still * MovingForEachStill > moving;
  }

  struct Comparison {
    double stayed = 0, moved = 0, detail = 0;
  };

  // Compares some pixels of a part with those in their place before, with those that the shift would have brought, and
  // with an even area.
  Comparison CompareForPart(int column, int row, int parts, int shiftX, int shiftY) const {
    constexpr int PixelsASide = 16;
    const int width = int(now.columns.size()), height = int(now.rows.size());
    const int stepX = std::max(width / parts / PixelsASide, 1), stepY = std::max(height / parts / PixelsASide, 1);
    Profile present, there, elsewhere;
    for (int y = height * row / parts; y < height * (row + 1) / parts; y += stepY)
      for (int x = width * column / parts; x < width * (column + 1) / parts; x += stepX) {
        const int fromX = x - shiftX, fromY = y - shiftY;
        if (fromX < 0 || fromX >= width || fromY < 0 || fromY >= height) continue;
        present.push_back(now.levels[size_t(y) * size_t(width) + size_t(x)]);
        there.push_back(before.levels[size_t(y) * size_t(width) + size_t(x)]);
        elsewhere.push_back(before.levels[size_t(fromY) * size_t(width) + size_t(fromX)]);
      }
    if (present.empty()) return {};
    return {Mismatch(there, present, 0), Mismatch(elsewhere, present, 0),
            Mismatch(Profile(present.size()), present, 0)};
  }

  const ColorSpaceLayout& layout;
  Picture before, now;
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
  const auto [x, y] = detector->Shift(reachX, reachY);
  if (shiftX) *shiftX = x;
  if (shiftY) *shiftY = y;
  return true;
}

void DIFF_Release(DiffDetector* detector) { delete detector; }

} // namespace orva
