// These 5x5 filters run in two passes. Horizontal passes start two pixels left of the destination.
#pragma once

#include "primitives/filters/elements.h"

namespace orva::filters {

// Returns tap `tap` of element i of a source row. The padding of a work row is computed as if the source ended in
// zeros.
template <int bias = noBias, class Src>
auto TapOrZero(const Src* src, Index i, int tap, int channels, Index count) {
  const Index at = i + tap * channels;
  return Operand<bias>(at < count + 4 * channels ? src[at] : Src{});
}

// ---- Gauss and Laplace ----------------------------------------------------------------------------------------------
//
// These masks are symmetric but not separable. The horizontal pass weighs a source row with each of the three different
// mask rows; the vertical pass adds outer, inner, middle, inner and outer sums of five successive rows.

template <class T>
struct MaskRowSums {
  T outer, inner, middle;
};

// `far` and `near` are the sums of the two taps at a distance of 2 and 1.
struct Gauss5 {
  static constexpr int total = 571;

  template <class T>
  static MaskRowSums<T> Sums(T far, T near, T center, Layout) {
    return {(2 * far + 7 * near) + 12 * center, (7 * far + 31 * near) + 52 * center,
            (12 * far + 52 * near) + 127 * center};
  }
};

// The rows of this mask are -1 -3 -4 -3 -1, -3 0 6 0 -3 and -4 6 20 6 -4, then the second and the first again.
struct Laplace5 {
  static constexpr int total = 1; // its sums are not divided

  template <class T>
  static MaskRowSums<T> Sums(T far, T near, T center, Layout layout) {
    const T minusFar = 0 - far, outerSides = minusFar - 3 * near, middleSides = 4 * minusFar + 6 * near;
    const T inner = 3 * minusFar + 6 * center;
    if (layout == Layout::C4) return {(outerSides - center) - 3 * center, inner, middleSides + 20 * center};
    return {outerSides - 4 * center, inner, middleSides + (8 * center + 12 * center)};
  }
};

// The C4 form also serves AC4. Float work rows are padded.
template <Layout layout, class Mask, class Src, class Work, int bias = noBias>
void WeighByMaskRows(const Src* src, Work* outer, Work* inner, Work* middle, int count) {
  for (Index i = 0; i < (isFloat<Work> ? PaddedCount(count) : count); ++i) {
    const auto t = [=](int tap) { return TapOrZero<bias>(src, i, tap, Channels(layout), count); };
    const auto sums = Mask::Sums(t(0) + t(4), t(1) + t(3), t(2), layout);
    outer[i] = static_cast<Work>(sums.outer);
    inner[i] = static_cast<Work>(sums.inner);
    middle[i] = static_cast<Work>(sums.middle);
  }
}

inline auto SumInOrder(auto t) { return (((t(0) + t(1)) + t(2)) + t(3)) + t(4); }

// The C1 form also serves C3 and C4.
template <Layout layout, class Mask, class Work, class Dst>
void AddMaskRows(const Work* row0, const Work* row1, const Work* row2, const Work* row3, const Work* row4, Dst* dst,
                 int count) {
  const Work* const rows[] = {row0, row1, row2, row3, row4};
  FillRow<layout>(dst, count, [&](Index i, Place) {
    return Quotient<Dst, Mask::total>(SumInOrder([&](int row) { return Operand(rows[row][i]); }));
  });
}

// ---- Mean and high-pass, on sums of five rows -----------------------------------------------------------------------

template <class Src, class Work, int bias = noBias>
void SumFiveRows(const Src* src, Work* sums, int count, int srcStep) {
  FillRow(sums, count, [=](Index i, Place) {
    return SumInOrder([=](int row) { return Operand<bias>(RowAt(src, srcStep, row)[i]); });
  });
  PadFloatRow(sums, count);
}

// Moves the sums down by one row; src is the row that leaves them.
template <class Src, class Work>
void SlideFiveRows(const Src* src, Work* sums, int count, int srcStep) {
  FillRow(sums, count,
          [=](Index i, Place) { return (Operand(sums[i]) - Operand(src[i])) + Operand(RowAt(src, srcStep, 5)[i]); });
}

auto SumOfFive(auto t, Layout layout, Place place) {
  if (layout == Layout::C1 && !IsSingle(place)) return ((t(0) + t(4)) + (t(1) + t(2))) + t(3);
  if (layout != Layout::C3 || place == Place::SecondOfEight) return SumInOrder(t);
  if (place == Place::FirstOfEight) return (((t(0) + t(2)) + t(1)) + t(3)) + t(4);
  if (place == Place::SingleAfterFour) return (((t(0) + t(1)) + t(2)) + t(4)) + t(3);
  return (((t(0) + t(2)) + t(1)) + t(4)) + t(3);
}

// Sets dst[i] to finish(i, the sum of the 25 samples around it). With four channels the sum runs along the row, so in
// floats the rounding error of one large sample, or an infinity, stays in the rest of the row.
template <Layout layout, int bias, class Work, class Dst, class Finish>
void FillFromBoxSums(const Work* sums, Dst* dst, int count, Finish finish) {
  constexpr int c = Channels(layout);
  decltype(Operand(*sums)) boxes[c] = {};
  FillRow<layout>(dst, count, [&](Index i, Place place) {
    const auto t = [=](int tap) { return Operand<-5 * bias>(sums[i + tap * c]); };
    auto& box = boxes[i % c];
    box = c == 4 && i >= c ? (box - t(-1)) + t(4) : SumOfFive(t, layout, place);
    return finish(i, box);
  });
}

template <Layout layout, class Work, class Dst, int bias = noBias>
void Mean5(const Work* sums, Dst* dst, int count) {
  FillFromBoxSums<layout, bias>(sums, dst, count, [](Index, auto box) { return Quotient<Dst, 25>(box); });
}

// `center` is the middle source row.
template <Layout layout, class Sample, class Work, int bias = noBias>
void HighPass5(const Sample* center, const Work* sums, Sample* dst, int count) {
  FillFromBoxSums<layout, bias>(sums, dst, count,
                                [=](Index i, auto box) { return Quotient<Sample, 1>(25 * Operand(center[i]) - box); });
}

// ---- Separable derivatives (Sobel) of one channel, horizontal pass first. 16-bit results wrap -----------------------

enum class FirstPair { CenterAndNear, CenterAndFar, NearAndFar }; // of the three terms of the binomial mask

struct Binomial5 { // 1 4 6 4 1
  static auto Sum(auto t, FirstPair firstPair) {
    const auto center = t(2) * 6, near = (t(1) + t(3)) * 4, far = t(0) + t(4);
    if (firstPair == FirstPair::CenterAndNear) return (center + near) + far;
    return firstPair == FirstPair::CenterAndFar ? (center + far) + near : (near + far) + center;
  }
};

struct FirstMinusLast5 { // 1 2 0 -2 -1
  static auto Sum(auto t, FirstPair) { return ((t(1) - t(3)) + (t(1) - t(3))) + (t(0) - t(4)); }
};

struct LastMinusFirst5 { // -1 -2 0 2 1
  static auto Sum(auto t, FirstPair) { return ((t(3) - t(1)) + (t(3) - t(1))) + (t(4) - t(0)); }
};

struct SecondDifference5 { // 1 0 -2 0 1
  static auto Sum(auto t, FirstPair) { return (t(0) + t(4)) - (t(2) + t(2)); }
};

constexpr FirstPair FirstPairAlongRow(uintptr_t srcOffset, Place place) {
  if ((srcOffset == 0 || srcOffset == 12) && !IsSingle(place)) return FirstPair::CenterAndFar;
  return srcOffset == 8 && place == Place::SecondOfEight ? FirstPair::NearAndFar : FirstPair::CenterAndNear;
}

// Integer work rows are padded.
template <class Mask, class Src, class Work>
void Horizontal5(const Src* src, Work* work, int count) {
  FillRow(work, isFloat<Work> ? count : PaddedCount(count), [=](Index i, Place place) {
    return Mask::Sum([=](int tap) { return TapOrZero(src, i, tap, 1, count); },
                     FirstPairAlongRow(OffsetIn16Bytes(src), place));
  });
}

// A row of weight 0 is never read, and may be null.
template <class Mask, class Work>
void Vertical5(const Work* row0, const Work* row1, const Work* row2, const Work* row3, const Work* row4, Work* dst,
               int count) {
  const Work* const rows[] = {row0, row1, row2, row3, row4};
  FillRow(dst, count, [&](Index i, Place place) {
    const bool isNearFirst = OffsetIn16Bytes(dst) == 0 && !IsSingle(place);
    return Mask::Sum([&](int row) { return Operand(rows[row][i]); },
                     isNearFirst ? FirstPair::CenterAndNear : FirstPair::CenterAndFar);
  });
}

} // namespace orva::filters
