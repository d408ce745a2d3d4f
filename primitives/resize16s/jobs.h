// The kernels of the shifted resize get these jobs. Everywhere `src` is the first pixel of the whole source image,
// whose edge pixels stand in for all that lies beyond it, and `dst` the first pixel to write. Steps are bytes. Pixels
// stand `stride` samples apart, of which `channels` are resized: 1 and 1, 3 and 3, 4 and 4, or 4 and 3 where the fourth
// is left alone.
#pragma once

#include <cstddef>

#include "primitives/dispatch/image.h"
#include "primitives/resize16s/mapping.h"
#include "primitives/resize8u/names.h"

namespace orva::resize {

template <class Sample>
struct ShiftImages {
  const Sample* src;
  Sample* dst;
  int srcStep, dstStep;
  int stride, channels;

  const Sample* SourceRow(int y) const { return RowAt(src, srcStep, y); }
  Sample* Result(std::ptrdiff_t x, int y) const { return RowAt(dst, dstStep, y) + stride * x; }
};

// ---- Linear, cubic and Lanczos --------------------------------------------------------------------------------------

// A table describes one direction, with an entry for each destination column or row.
template <class Weight>
struct ShiftTable {
  const int* centers;    // the source line at or before the position, -1 to size - 1; columns times the stride
  const Weight* weights; // `perLine` for each entry, as the passes take them
  int perLine;
  int count, size;   // destination lines, source lines
  int before, after; // the destination lines at both ends that have a tap outside the image: the border

  const Weight* WeightsOf(std::ptrdiff_t i) const { return weights + perLine * i; }
  int InteriorEnd() const { return count - after; }
  int InteriorCount() const { return count - after - before; }
  bool IsBorder(int i) const { return i < before || i >= InteriorEnd(); }
};

template <class Sample, class Weight = float>
struct ShiftJob : ShiftImages<Sample> {
  ShiftTable<Weight> columns, rows;

  // Gives a row loop the part inside the border.
  template <class Value>
  RowJob<Sample, Weight, Value> Interior(Value* window) const {
    return {.src = this->src,
            .srcStep = this->srcStep,
            .dst = this->Result(columns.before, rows.before),
            .dstStep = this->dstStep,
            .width = columns.InteriorCount(),
            .height = rows.InteriorCount(),
            .stride = this->stride,
            .channels = this->channels,
            .rows = rows.centers + rows.before,
            .columns = columns.centers + columns.before,
            .rowWeights = rows.WeightsOf(rows.before),
            .columnWeights = columns.WeightsOf(columns.before),
            .window = window};
  }
  bool HasInterior() const { return !IsEmpty(columns.InteriorCount(), rows.InteriorCount()); }
};

// Such a kernel turns positions, given as the fraction past their center, into weights for all taps.
using WeightsKernel = void(const float* fractions, int count, float* weights);

template <class Sample>
using LinearShiftJob = ShiftJob<Sample, LinearWeight<Sample>>;

// ---- Super-sampling -------------------------------------------------------------------------------------------------

template <class Sample>
struct AreaJob : ShiftImages<Sample> {
  AreaAxis columns, rows;
  double scale; // turns the sum of a cell into its mean
};

// This is for one-channel floats in blocks that lie inside the image; here `src` is the first block's first sample.
struct BlockJob {
  const float* src;
  float* dst;
  int srcStep, dstStep;
  int width, height; // size of the result
  double scale;
};

} // namespace orva::resize
