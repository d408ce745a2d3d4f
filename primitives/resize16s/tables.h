// These make the tables of a linear, cubic or Lanczos resize: the center and the weights of every destination column
// and row.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <type_traits>

#include "primitives/resize16s/names.h"
#include "primitives/resize8u/axis.h"

namespace orva::resize {

// Finds the centers and the border of a filter of `taps` taps, and calls put(i, fraction) with how far each position
// lies past its center. The weights are the caller's to fill.
template <int taps, class Weight, class Put>
ShiftTable<Weight> MakeTable(const ShiftAxis axis, int stride, int* centers, const Weight* weights, int perLine,
                             Put put) {
  ShiftTable<Weight> table{centers, weights, perLine, axis.count, axis.size, 0, 0};
  const auto placeInBorder = [&](int i) {
    const double position = axis.Position(i), center = std::floor(position);
    centers[i] = static_cast<int>(std::clamp(center, -1.0, axis.size - 1.0)) * stride;
    put(i, position - center);
  };
  while (table.InteriorCount() && axis.Position(table.before) < taps / 2 - 1) placeInBorder(table.before++);
  while (table.InteriorCount() && axis.Position(table.InteriorEnd() - 1) >= axis.size - taps / 2)
    placeInBorder(axis.count - ++table.after);
  // From here on truncation is the floor, which lets the compiler take several positions at once.
  const int begin = table.before, end = table.InteriorEnd();
  if (begin < end && axis.HasWholeSteps()) { // as from 48 to 16 kHz
    const int firstCenter = static_cast<int>(axis.Position(begin)), step = static_cast<int>(axis.ratio);
    const double fraction = axis.Position(begin) - firstCenter;
    for (int i = begin; i < end; ++i) {
      centers[i] = (firstCenter + (i - begin) * step) * stride;
      put(i, fraction);
    }
    return table;
  }
  for (int i = begin; i < end; ++i) {
    const double position = axis.Position(i);
    const int center = static_cast<int>(position);
    centers[i] = center * stride;
    put(i, position - center);
  }
  return table;
}

// `perLine` is 1 for the weight of the second tap alone, 2 for those of both.
template <class Weight, int perLine>
ShiftTable<Weight> MakeLinearTable(const ShiftAxis& axis, int stride, WorkBlocks& work) {
  int* centers = work.Take<int>(axis.count);
  Weight* weights = work.Take<Weight>(int64_t{perLine} * axis.count);
  return MakeTable<2>(axis, stride, centers, weights, perLine, [weights](std::ptrdiff_t i, double fraction) {
    if constexpr (std::is_integral_v<Weight>) {
      const int second = static_cast<int>(fraction * linearOne + tolerance);
      if constexpr (perLine == 2) weights[2 * i] = static_cast<Weight>(linearOne - second);
      weights[perLine * i + perLine - 1] = static_cast<Weight>(second);
    } else {
      weights[i] = static_cast<float>(fraction);
    }
  });
}

template <int taps>
ShiftTable<float> MakeFilterTable(const ShiftAxis& axis, int stride, WeightsKernel* weigh, WorkBlocks& work) {
  int* centers = work.Take<int>(axis.count);
  float* fractions = work.Take<float>(axis.count);
  float* weights = work.Take<float>(int64_t{taps} * axis.count);
  const auto table = MakeTable<taps>(axis, stride, centers, weights, taps, [fractions](int i, double fraction) {
    fractions[i] = static_cast<float>(fraction);
  });
  weigh(fractions, axis.count, weights);
  return table;
}

template <class Sample>
LinearShiftJob<Sample> MakeLinearJob(PrimLevel level, const ShiftImages<Sample>& images, const ShiftAxis& columns,
                                     const ShiftAxis& rows, WorkBlocks& work) {
  const auto rowTable = MakeLinearTable<LinearWeight<Sample>, 1>(rows, 1, work);
  if constexpr (std::is_integral_v<Sample>)
    return {images, PrimResizeShiftLinearColumns[level](columns, images.stride, work), rowTable};
  else
    return {images, MakeLinearTable<float, 1>(columns, images.stride, work), rowTable};
}

template <int taps, class Sample>
ShiftJob<Sample> MakeFilterJob(const ShiftImages<Sample>& images, const ShiftAxis& columns, const ShiftAxis& rows,
                               WeightsKernel* weigh, WorkBlocks& work) {
  return {images, MakeFilterTable<taps>(columns, images.stride, weigh, work),
          MakeFilterTable<taps>(rows, 1, weigh, work)};
}

} // namespace orva::resize
