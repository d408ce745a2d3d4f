// All fixed-mask filters share these pixel layouts, the loop over a row, and the conversion of a sum to a sample.
//
// A filter runs as two passes with a work row between them. Counts are elements (pixels times channels); a count below
// 1 writes nothing. No pass reads more than its formula needs, or depends on the rounding mode for integer results.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "primitives/dispatch/image.h"

namespace orva::filters {

using Index = std::ptrdiff_t;

enum class Layout { C1, C3, C4, AC4 }; // AC4 leaves the fourth element of every destination pixel alone

// The result is also the distance between the taps of one channel.
constexpr int Channels(Layout layout) { return layout == Layout::C1 ? 1 : layout == Layout::C3 ? 3 : 4; }

template <class T>
inline constexpr bool isFloat = std::is_floating_point_v<T>;

// Some first passes add this to every signed sample, so that their work rows are never negative. The second pass takes
// it off again, or has a mask in which it cancels.
inline constexpr int noBias = 0, bias8s = 128, bias16s = 32768;

// Turns a sample or work element into an operand: integers become so wide that no sum overflows.
template <int bias = noBias, class T>
constexpr auto Operand(T value) {
  if constexpr (isFloat<T>)
    return value;
  else
    return int64_t{value} + bias;
}

// The last bit of a float sum depends on the order of its additions. That order is part of what a kernel promises, and
// it goes by the place in the row: whole groups of eight elements, then at most one group of four, then single ones.
enum class Place { FirstOfEight, SecondOfEight, LastFour, Single, SingleAfterFour };

constexpr bool IsInEight(Place place) { return place <= Place::SecondOfEight; }
constexpr bool IsSingle(Place place) { return place >= Place::Single; }

constexpr Place PlaceOf(Index i, Index count) {
  const Index inEights = count / 8 * 8;
  if (i < inEights) return i % 8 < 4 ? Place::FirstOfEight : Place::SecondOfEight;
  if (count - inEights < 4) return Place::Single;
  return i < inEights + 4 ? Place::LastFour : Place::SingleAfterFour;
}

// Some orders also go by the address of a row.
inline uintptr_t OffsetIn16Bytes(const void* address) { return reinterpret_cast<uintptr_t>(address) % 16; }

// Sets row[i] to formula(i, place); integers keep their low bits.
template <Layout layout = Layout::C1, class T, class Formula>
void FillRow(T* row, Index count, Formula formula) {
  for (Index i = 0; i < count; ++i)
    if (layout != Layout::AC4 || i % 4 != 3) row[i] = static_cast<T>(formula(i, PlaceOf(i, count)));
}

// Returns the length of a work row that is written in whole groups of four.
constexpr Index PaddedCount(Index count) { return count < 1 ? 0 : (count + 3) / 4 * 4; }

// Float work rows of vertical passes end in zeros.
template <class Work>
void PadFloatRow(Work* work, Index count) {
  if constexpr (isFloat<Work>)
    for (Index i = count; count > 0 && i < PaddedCount(count); ++i) work[i] = 0;
}

template <class Sample>
constexpr Sample Saturate(int64_t value) {
  using Limits = std::numeric_limits<Sample>;
  return static_cast<Sample>(std::clamp<int64_t>(value, Limits::min(), Limits::max()));
}

// Returns sum / divisor as a sample. Integers round to nearest, ties to even, and saturate.
template <class Sample, int divisor>
constexpr Sample Quotient(int64_t sum) {
  const int64_t below = (sum < 0 ? sum - divisor + 1 : sum) / divisor, twiceTheRest = 2 * (sum - below * divisor);
  return Saturate<Sample>(below + (twiceTheRest > divisor || (twiceTheRest == divisor && below % 2 != 0)));
}

// Floats are multiplied by the reciprocal.
template <class Sample, int divisor>
constexpr Sample Quotient(float sum) {
  return divisor == 1 ? sum : sum * (1.0f / divisor);
}

} // namespace orva::filters
