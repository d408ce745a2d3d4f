// The border of a cubic or Lanczos resize has the pixels with a tap outside the image, which repeats the edge pixel.
//
// A pixel is the weighted sum of its row sums. The order of the additions decides the last bits of a result and so
// belongs to it; it depends on the level, the filter and the side of the image, and all of it stands in BorderOrders.
#include <algorithm>
#include <array>

#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/numbers.h"
#include "primitives/resize16s/names.h"
#include "primitives/resize8u/lanczos_weights.h"

namespace orva {

using namespace resize;

namespace {

template <int taps>
struct TapOrders;

template <>
struct TapOrders<4> {
  static constexpr std::array rising{0, 1, 2, 3}, falling{3, 2, 1, 0}, firstLast{1, 2, 3, 0};
};

template <>
struct TapOrders<6> {
  static constexpr std::array rising{0, 1, 2, 3, 4, 5}, falling{5, 4, 3, 2, 1, 0}, firstLast{1, 2, 3, 5, 4, 0};
};

// Corners belong to the rows at the top and at the bottom.
enum class Side { Top, Bottom, LeftOrRight };

template <int taps>
struct BorderOrders {
  std::array<int, taps> rows, firstRow,
      otherRows; // the row sums; the taps of the row that is added first; of the others

  static constexpr BorderOrders Of(bool generic, int channels, Side side, int centerColumn) {
    using Order = TapOrders<taps>;
    if (generic) return {Order::firstLast, Order::falling, Order::falling};
    if (taps == 6 && channels == 1) {
      const bool secondColumn = side == Side::LeftOrRight && centerColumn == 1;
      return {secondColumn ? Order::rising : Order::firstLast, Order::rising, Order::rising};
    }
    return {Order::firstLast, side == Side::Top ? Order::falling : Order::firstLast, Order::falling};
  }
};

// These are the source lines of one position and their weights, in the order of their addition.
template <int taps, class Real>
struct BorderTerms {
  int count = 0;
  int lines[taps];
  Real weights[taps];

  // With `merged`, taps that fall on one line add up their weights first, and stand where the lowest of them stood.
  BorderTerms(int center, int size, const float* tapWeights, const std::array<int, taps>& order, bool merged) {
    const auto lineOf = [&](int tap) { return center + std::clamp(tap + 1 - taps / 2, -center, size - 1 - center); };
    for (int tap : order) {
      if (merged && tap > 0 && lineOf(tap - 1) == lineOf(tap)) continue;
      lines[count] = lineOf(tap);
      weights[count] = tapWeights[tap];
      while (merged && ++tap < taps && lineOf(tap) == lines[count]) weights[count] += tapWeights[tap];
      ++count;
    }
  }

  // Adds valueOf(term, source line), weighed, for every term.
  template <class ValueOf>
  Real Sum(ValueOf valueOf) const {
    Real sum = valueOf(0, lines[0]) * weights[0];
    for (int term = 1; term < count; ++term) sum += valueOf(term, lines[term]) * weights[term];
    return sum;
  }
};

// Taps merge down the columns at the top, and along the rows at the left and right.
template <class Sample, int taps, class Real>
void FilterBorderPixel(const ShiftJob<Sample>& job, int x, int y, Side side) {
  using Terms = BorderTerms<taps, Real>;
  const int column = job.columns.centers[x] / job.stride;
  const float* columnWeights = job.columns.WeightsOf(x);
  const float* rowWeights = job.rows.WeightsOf(y);
  const auto orders = BorderOrders<taps>::Of(std::is_same_v<Real, double>, job.channels, side, column);
  const Terms rows(job.rows.centers[y], job.rows.size, rowWeights, orders.rows, side == Side::Top);
  const Terms firstRow(column, job.columns.size, columnWeights, orders.firstRow, side == Side::LeftOrRight);
  const Terms otherRows(column, job.columns.size, columnWeights, orders.otherRows, side == Side::LeftOrRight);

  for (int c = 0; c < job.channels; ++c) {
    const Real sum = rows.Sum([&](int term, int srcY) {
      const Sample* row = job.SourceRow(srcY) + c;
      return (term ? otherRows : firstRow).Sum([&](int, int srcX) { return Real(row[srcX * job.stride]); });
    });
    job.Result(x, y)[c] = Round<Sample>(double{sum});
  }
}

template <class Sample, int taps, class Real>
void FilterBorder(const ShiftJob<Sample>& job) {
  const auto fill = [&job](int y, int begin, int end, Side side) {
    for (int x = begin; x < end; ++x) FilterBorderPixel<Sample, taps, Real>(job, x, y, side);
  };
  for (int y = 0; y < job.rows.count; ++y) {
    if (job.rows.IsBorder(y)) {
      fill(y, 0, job.columns.count, y < job.rows.before ? Side::Top : Side::Bottom);
    } else {
      fill(y, 0, job.columns.before, Side::LeftOrRight);
      fill(y, job.columns.InteriorEnd(), job.columns.count, Side::LeftOrRight);
    }
  }
}

} // namespace

PRIM_BIND_BASELINE(PrimResizeShiftCubicBorder8uC1, FilterBorder<uint8_t, shiftCubicTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicBorder8u, FilterBorder<uint8_t, shiftCubicTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicBorder16uC1, FilterBorder<uint16_t, shiftCubicTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicBorder16u, FilterBorder<uint16_t, shiftCubicTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicBorder16sC1, FilterBorder<int16_t, shiftCubicTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicBorder16s, FilterBorder<int16_t, shiftCubicTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicBorder32fC1, FilterBorder<float, shiftCubicTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftCubicBorder32f, FilterBorder<float, shiftCubicTaps, RealOf<level>>)

PRIM_BIND_BASELINE(PrimResizeShiftLanczosBorder8uC1, FilterBorder<uint8_t, lanczosTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosBorder8u, FilterBorder<uint8_t, lanczosTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosBorder16uC1, FilterBorder<uint16_t, lanczosTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosBorder16u, FilterBorder<uint16_t, lanczosTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosBorder16sC1, FilterBorder<int16_t, lanczosTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosBorder16s, FilterBorder<int16_t, lanczosTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosBorder32fC1, FilterBorder<float, lanczosTaps, RealOf<level>>)
PRIM_BIND_BASELINE(PrimResizeShiftLanczosBorder32f, FilterBorder<float, lanczosTaps, RealOf<level>>)

} // namespace orva
