#include "files/animation/fine_position.h"

#include <algorithm>
#include <cmath>

namespace orva::animation {
namespace {

using overlay::Image;
using overlay::Opaque;
using overlay::Plane;

// The weights of four neighbours are in 64ths, so that their sums stay within 16 bits in vector code.
constexpr int Taps = 4, One = 64;

struct Axis {
  std::vector<int> first; // the first of the four source pixels, which may lie outside the image
  std::array<std::vector<int16_t>, Taps> weights;

  Axis(const FinePosition& position, int count, int sourceCount) : first(size_t(count)) {
    for (auto& each : weights) each.resize(size_t(count));
    for (int i = 0; i < count; ++i) {
      const double middle = (i + 0.5 - position.start) / position.pixelLength - 0.5;
      const double inside = std::clamp<double>(middle, -1, sourceCount);
      first[size_t(i)] = int(std::floor(inside)) - 1;
      SetWeights(size_t(i), inside - std::floor(inside));
    }
  }

  // This is the cubic of Catmull and Rom, which keeps more detail than a linear filter.
  void SetWeights(size_t i, double t) {
    const double shares[] = {((2 - t) * t - 1) * t / 2, ((3 * t - 5) * t * t + 2) / 2, ((4 - 3 * t) * t + 1) * t / 2,
                             (t - 1) * t * t / 2};
    int rest = One;
    for (int tap = 0; tap < Taps; ++tap) rest -= weights[size_t(tap)][i] = int16_t(std::lround(shares[tap] * One));
    weights[t < 0.5 ? 1 : 2][i] = int16_t(weights[t < 0.5 ? 1 : 2][i] + rest);
  }
};

uint8_t Clamp(int16_t sum) {
  const int16_t rounded = int16_t(sum + One / 2), value = int16_t(rounded >> 6);
  return uint8_t(std::max<int16_t>(std::min<int16_t>(value, 255), 0));
}

void MixRows(const std::array<const uint8_t*, Taps>& rows, const std::array<int16_t, Taps>& weights,
             uint8_t* __restrict to, int count) {
  const auto [a, b, c, d] = rows;
  const auto [wa, wb, wc, wd] = weights;
  if (wb == One) return void(std::copy_n(b, count, to)); // Many sprites move along the rows only.
  for (int x = 0; x < count; ++x) to[x] = Clamp(int16_t(a[x] * wa + b[x] * wb + c[x] * wc + d[x] * wd));
}

void MixColumns(const uint8_t* from, const std::array<const int16_t*, Taps>& weights, uint8_t* __restrict to,
                int count) {
  const auto [wa, wb, wc, wd] = weights;
  for (int x = 0; x < count; ++x)
    to[x] = Clamp(int16_t(from[x] * wa[x] + from[x + 1] * wb[x] + from[x + 2] * wc[x] + from[x + 3] * wd[x]));
}

// The pixels are nearly as long as those of the area, so they come in long runs with the same distance.
void MixRow(const uint8_t* from, const Axis& axis, uint8_t* to) {
  const int count = int(axis.first.size());
  for (int begin = 0, end = 0; begin < count; begin = end) {
    const int distance = axis.first[size_t(begin)] - begin;
    while (end < count && axis.first[size_t(end)] - end == distance) ++end;
    MixColumns(from + begin + distance,
               {&axis.weights[0][size_t(begin)], &axis.weights[1][size_t(begin)], &axis.weights[2][size_t(begin)],
                &axis.weights[3][size_t(begin)]},
               to + begin, end - begin);
  }
}

uint8_t CoveredPart(const FinePosition& position, int pixel) {
  const double end = std::min(position.visibleEnd, pixel + 1.0), start = std::max<double>(position.visibleStart, pixel);
  return uint8_t(std::lround(std::clamp(end - start, 0.0, 1.0) * Opaque));
}

} // namespace

void FineResampler::Resample(const Plane& from, const Plane& to, const FinePosition& across, const FinePosition& down) {
  constexpr int Margin = 4; // the taps reach so far beyond the image's edges, whose pixels go on there
  const Axis columns(across, to.width, from.width), rows(down, to.height, from.height);
  paddedRow.resize(size_t(from.width + 2 * Margin));
  uint8_t* const row = paddedRow.data() + Margin;
  for (int y = 0; y < to.height; ++y) {
    std::array<const uint8_t*, Taps> sources;
    std::array<int16_t, Taps> weights;
    for (int tap = 0; tap < Taps; ++tap) {
      sources[size_t(tap)] = from.Row(std::clamp(rows.first[size_t(y)] + tap, 0, from.height - 1));
      weights[size_t(tap)] = rows.weights[size_t(tap)][size_t(y)];
    }
    MixRows(sources, weights, row, from.width);
    std::fill_n(row - Margin, Margin, row[0]);
    std::fill_n(row + from.width, Margin, row[from.width - 1]);
    MixRow(row, columns, to.Row(y));
  }
}

void FineResampler::Resample(const Image& from, const Image& to, const FinePosition& across, const FinePosition& down,
                             bool hasAlpha) {
  if (hasAlpha)
    MultiplyByAlpha(from);
  else
    FillPlane(to.Alpha(), *from.Alpha().pixels);
  for (size_t c = 0, planes = hasAlpha ? 4 : 3; c < planes; ++c) Resample(from.planes[c], to.planes[c], across, down);
  if (hasAlpha) DivideByAlpha(to);

  columnAlpha.resize(size_t(to.Width()));
  for (int x = 0; x < to.Width(); ++x) columnAlpha[size_t(x)] = CoveredPart(across, x);
  for (int y = 0; y < to.Height(); ++y) {
    uint8_t* __restrict alpha = to.Alpha().Row(y);
    for (int x = 0; x < to.Width(); ++x) alpha[x] = overlay::DivideBy255(alpha[x] * columnAlpha[size_t(x)]);
    ScaleAlpha(to.Alpha().Part({0, y, to.Width(), 1}), CoveredPart(down, y));
  }
}

} // namespace orva::animation
