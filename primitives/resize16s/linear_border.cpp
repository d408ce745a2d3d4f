// The border of a linear resize has the pixels with a tap outside the image. Rows above and below the image run along
// its first or last row, the columns beside it down its first or last column. An image of one row, as a block of audio
// is, has nothing but border.
#include <algorithm>

#include "primitives/dispatch/bind.h"
#include "primitives/resize16s/names.h"
#include "primitives/resize8u/linear.h"

namespace orva {

using namespace resize;

namespace {

// Unlike the interior, the border mixes only once: bytes keep no fraction bits.
template <class Sample, class Real>
void MixPixels(const Sample* first, const Sample* second, LinearWeight<Sample> weight, int channels, Sample* dst) {
  for (int c = 0; c < channels; ++c) {
    if constexpr (std::is_same_v<Sample, float>)
      dst[c] = static_cast<float>((Real{1} - weight) * first[c] + Real{weight} * second[c]);
    else
      dst[c] = static_cast<Sample>(Blend<linearBits>(first[c], second[c], linearOne - weight, weight));
  }
}

template <class Sample, class Real>
void MixAlongRow(PrimLevel level, const LinearShiftJob<Sample>& job, const Sample* row, int y) {
  const auto& columns = job.columns;
  const int last = (columns.size - 1) * job.stride;
  const auto mix = [&](std::ptrdiff_t begin, std::ptrdiff_t end) {
    for (std::ptrdiff_t x = begin; x < end; ++x) {
      const int center = columns.centers[x];
      const auto weight = columns.WeightsOf(x)[columns.perLine - 1];
      MixPixels<Sample, Real>(row + std::max(center, 0), row + std::min(center + job.stride, last), weight,
                              job.channels, job.Result(x, y));
    }
  };
  if constexpr (std::is_same_v<Sample, int16_t>) {
    if (job.channels == 1) { // audio: between its ends the interior's pass gives the same values faster
      mix(0, columns.before);
      PrimResizeLinearHorz16sC1[level](row, columns.InteriorCount(), 1, columns.centers + columns.before,
                                       columns.WeightsOf(columns.before), job.Result(columns.before, y));
      return mix(columns.InteriorEnd(), columns.count);
    }
  }
  mix(0, columns.count);
}

template <class Sample, class Real>
void MixDownColumn(const LinearShiftJob<Sample>& job, int srcX, int y, int begin, int end) {
  const Sample* upper = job.SourceRow(job.rows.centers[y]) + srcX * job.stride;
  for (int x = begin; x < end; ++x)
    MixPixels<Sample, Real>(upper, RowAt(upper, job.srcStep, 1), job.rows.weights[y], job.channels, job.Result(x, y));
}

// `Real` matters to float samples only.
template <class Sample, class Real = float>
void LinearBorder(PrimLevel level, const LinearShiftJob<Sample>& job) {
  for (int y = 0; y < job.rows.count; ++y) {
    if (job.rows.IsBorder(y)) {
      MixAlongRow<Sample, Real>(level, job, job.SourceRow(y < job.rows.before ? 0 : job.rows.size - 1), y);
    } else {
      MixDownColumn<Sample, Real>(job, 0, y, 0, job.columns.before);
      MixDownColumn<Sample, Real>(job, job.columns.size - 1, y, job.columns.InteriorEnd(), job.columns.count);
    }
  }
}

} // namespace

PRIM_BIND_BASELINE(PrimResizeShiftLinearBorder8uC1, WithLevel<level, LinearBorder<uint8_t>>)
PRIM_BIND_BASELINE(PrimResizeShiftLinearBorder8u, WithLevel<level, LinearBorder<uint8_t>>)
PRIM_BIND_BASELINE(PrimResizeShiftLinearBorder16uC1, WithLevel<level, LinearBorder<uint16_t>>)
PRIM_BIND_BASELINE(PrimResizeShiftLinearBorder16u, WithLevel<level, LinearBorder<uint16_t>>)
PRIM_BIND_BASELINE(PrimResizeShiftLinearBorder16sC1, WithLevel<level, LinearBorder<int16_t>>)
PRIM_BIND_BASELINE(PrimResizeShiftLinearBorder16s, WithLevel<level, LinearBorder<int16_t>>)
PRIM_BIND_BASELINE(PrimResizeShiftLinearBorder32fC1, WithLevel<level, LinearBorder<float, RealOf<level>>>)
PRIM_BIND_BASELINE(PrimResizeShiftLinearBorder32f, WithLevel<level, LinearBorder<float, RealOf<level>>>)

} // namespace orva
