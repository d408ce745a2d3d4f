// These smooth unsigned 16-bit images in one call. They read one or two pixels around the image, so source and
// destination must not overlap.
#pragma once

#include "primitives/filters/five_taps.h"
#include "primitives/filters/three_taps.h"

namespace orva::filters {

// t(row, column) is a sample of the square, counted from its top left.
template <class Mask, int weightTotal>
struct Separable3x3 {
  static constexpr int reach = 1, total = weightTotal;

  static int64_t Sum(auto t) {
    const auto weigh = [](auto taps) { return Mask::Sum(taps, Layout::C1, Place::Single); };
    return weigh([=](int row) { return weigh([=](int column) { return t(row, column); }); });
  }
};
using Gauss3x3 = Separable3x3<Binomial3, 16>;
using Box3x3 = Separable3x3<Box3, 9>;

struct Gauss5x5 {
  static constexpr int reach = 2, total = Gauss5::total;

  static int64_t Sum(auto t) {
    const auto row = [=](int y) { return Gauss5::Sums(t(y, 0) + t(y, 4), t(y, 1) + t(y, 3), t(y, 2), Layout::C1); };
    return row(0).outer + row(1).inner + row(2).middle + row(3).inner + row(4).outer;
  }
};

struct Box5x5 {
  static constexpr int reach = 2, total = 25;

  static int64_t Sum(auto t) {
    return SumInOrder([=](int row) { return SumInOrder([=](int column) { return t(row, column); }); });
  }
};

template <Layout layout, class Mask>
void SmoothImage(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep, int width, int height) {
  constexpr int c = Channels(layout), reach = Mask::reach;
  for (int y = 0; y < height; ++y)
    FillRow<layout>(RowAt(dst, dstStep, y), Index{width} * c, [=](Index i, Place) {
      return Quotient<uint16_t, Mask::total>(Mask::Sum([=](int row, int column) {
        return Operand(RowAt(src, srcStep, Index{y} + row - reach)[i + (column - reach) * c]);
      }));
    });
}

} // namespace orva::filters
