// These separable 3x3 filters run a vertical pass from three source rows into a work row, then a horizontal pass that
// starts one pixel left of the destination. Gauss, Prewitt, Sobel, Scharr and second derivatives are pairs of the masks
// below.
#pragma once

#include "primitives/filters/elements.h"

namespace orva::filters {

// ---- Masks. t(0), t(1) and t(2) are the taps from the top or the left; a tap of weight 0 is never read --------------

struct Box3 { // 1 1 1
  static auto Sum(auto t, Layout layout, Place place) {
    if (Channels(layout) != 4 || place == Place::SecondOfEight) return (t(0) + t(1)) + t(2);
    return place == Place::FirstOfEight ? t(0) + (t(1) + t(2)) : (t(0) + t(2)) + t(1);
  }
};

struct Binomial3 { // 1 2 1
  static auto InOrder(auto t) { return (t(0) + (t(1) + t(1))) + t(2); }
  static auto EndsFirst(auto t) { return (t(0) + t(2)) + (t(1) + t(1)); }
  static auto Sum(auto t, Layout layout, Place place) {
    if (Channels(layout) == 4) return (t(0) + t(1)) + (t(1) + t(2));
    return IsSingle(place) ? EndsFirst(t) : InOrder(t);
  }
};

struct Scharr3 { // 3 10 3
  static auto Sum(auto t, Layout, Place) { return (t(0) + t(2)) * 3 + t(1) * 10; }
};

struct SecondDifference3 { // 1 -2 1
  static auto Sum(auto t, Layout, Place) { return (t(0) + t(2)) - (t(1) + t(1)); }
};

struct LastMinusFirst3 { // -1 0 1
  static auto Sum(auto t, Layout, Place) { return t(2) - t(0); }
};

struct FirstMinusLast3 { // 1 0 -1
  static auto Sum(auto t, Layout, Place) { return t(0) - t(2); }
};

struct FirstMinusLastOrZero3 { // unsigned work rows need this
  static auto Sum(auto t, Layout, Place) { return std::max<int64_t>(0, t(0) - t(2)); }
};

// ---- Passes ---------------------------------------------------------------------------------------------------------

// `src` is the top row.
template <class Mask, class Src, class Work, int bias = noBias>
void Vertical3(const Src* src, Work* work, int count, int srcStep) {
  FillRow(work, count, [=](Index i, Place place) {
    const auto t = [=](int row) { return Operand<bias>(RowAt(src, srcStep, row)[i]); };
    if constexpr (std::is_same_v<Mask, Binomial3>) {
      const bool isAligned = OffsetIn16Bytes(RowAt(src, srcStep, 2)) == 0 && srcStep % 4 == 0;
      return IsInEight(place) && !isAligned ? Mask::InOrder(t) : Mask::EndsFirst(t);
    } else {
      return Mask::Sum(t, Layout::C1, place);
    }
  });
  PadFloatRow(work, count);
}

template <class Mask, Layout layout, class Work>
auto SumAlongRow(const Work* first, Place place) {
  return Mask::Sum([=](int tap) { return Operand(first[tap * Channels(layout)]); }, layout, place);
}

// This says what happens to an integer sum that a signed work element can't hold, before it is saturated to a sample.
enum class Overflow { Wraps, Saturates };

// Gives the sum as it is.
template <Layout layout, class Mask, class Work, class Dst, Overflow overflow = Overflow::Wraps>
void Horizontal3(const Work* work, Dst* dst, int count) {
  FillRow<layout>(dst, count, [=](Index i, Place place) {
    auto sum = SumAlongRow<Mask, layout>(work + i, place);
    if constexpr (!isFloat<Work> && overflow == Overflow::Wraps) sum = static_cast<std::make_signed_t<Work>>(sum);
    return Quotient<Dst, 1>(sum);
  });
}

// Gives the weighted mean, where the vertical pass had the same mask; `total` is the sum of the nine weights.
template <Layout layout, class Mask, int total, class Work, class Dst, int bias = noBias>
void Mean3(const Work* work, Dst* dst, int count) {
  FillRow<layout>(dst, count, [=](Index i, Place place) {
    return Quotient<Dst, total>(SumAlongRow<Mask, layout>(work + i, place) - total * bias);
  });
}

// Returns center - a - b - c.
auto LessThree(auto center, auto a, auto b, auto c, Layout layout, Place place) {
  const bool isFirst = place == Place::FirstOfEight, isSecond = place == Place::SecondOfEight;
  if (layout == Layout::C1 || (layout == Layout::C3 && (isSecond || IsSingle(place)))) return ((center - a) - b) - c;
  if ((layout == Layout::C3 && isFirst) || (layout == Layout::AC4 && isSecond)) return (center - (a + b)) - c;
  if (layout == Layout::AC4 && isFirst) return (center - a) - (b + c);
  if (layout == Layout::C4 && isFirst) return center - (a + (b + c));
  return center - ((a + b) + c);
}

// Gives (weight * center - the sum of all nine) / (weight - 9), from the middle source row and three-row sums. A weight
// of 9 is the high-pass filter, which is not divided; 17 sharpens.
template <Layout layout, int weight, class Src, class Work, class Dst, int bias = noBias>
void CenterLessBox3(const Src* center, const Work* sums, Dst* dst, int count) {
  constexpr int c = Channels(layout), divisor = std::max(weight - 9, 1);
  FillRow<layout>(dst, count, [=](Index i, Place place) {
    const auto t = [=](int tap) { return Operand<-3 * bias>(sums[i + tap * c]); };
    return Quotient<Dst, divisor>(LessThree(weight * Operand(center[i]), t(0), t(1), t(2), layout, place));
  });
}

// ---- The Gauss filter of bytes the other way round, horizontal pass first -------------------------------------------

inline void GaussHorizontal3(const uint8_t* src, uint32_t* work, int count, int channels) {
  FillRow(work, count, [=](Index i, Place) {
    return Binomial3::InOrder([=](int tap) { return Operand(src[i + tap * channels]); });
  });
}

inline void GaussVertical3(const uint32_t* top, const uint32_t* middle, const uint32_t* bottom, uint8_t* dst,
                           int count) {
  const uint32_t* const rows[] = {top, middle, bottom};
  FillRow(dst, count, [&](Index i, Place) {
    return Quotient<uint8_t, 16>(Binomial3::InOrder([&](int row) { return Operand(rows[row][i]); }));
  });
}

} // namespace orva::filters
