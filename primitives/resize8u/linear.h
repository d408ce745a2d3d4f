// These are the formulas of linear interpolation for all sample types. linear_bytes.h has the same for bytes, in
// vectors.
#pragma once

#include "primitives/resize8u/axis.h"
#include "primitives/resize8u/window.h"

namespace orva::resize {

// Filtered bytes keep six more bits until the second pass, so the first takes fewer off its products with the weights.
template <class Sample>
inline constexpr int keptBits = std::is_same_v<Sample, uint8_t> ? 6 : 0;
template <class Sample>
inline constexpr int acrossShift = linearBits - keptBits<Sample>;
template <class Sample>
inline constexpr int downShift = linearBits + keptBits<Sample>;

// Halves go up, also below zero.
template <int shift>
constexpr int Blend(int first, int second, int firstWeight, int secondWeight) {
  return (first * firstWeight + second * secondWeight + (1 << (shift - 1))) >> shift;
}

// `Real` matters to float samples only.
template <class Sample, int channels, class Real = float>
void LinearAcross(const Sample* row, int count, int stride, const int* offsets, const LinearWeight<Sample>* weights,
                  LinearValue<Sample>* __restrict out) {
  for (std::ptrdiff_t i = 0; i < count; ++i, out += channels) {
    const Sample *first = row + offsets[i], *second = first + stride;
    for (int c = 0; c < channels; ++c) {
      if constexpr (std::is_same_v<Sample, float>)
        out[c] = static_cast<float>(first[c] + (Real{second[c]} - first[c]) * weights[i]);
      else
        out[c] = static_cast<LinearValue<Sample>>(
            Blend<acrossShift<Sample>>(first[c], second[c], weights[2 * i], weights[2 * i + 1]));
    }
  }
}

template <class Sample, class Layout, class Real = float>
void LinearDown(Sample* __restrict dst, int count, LinearWeight<Sample> weight,
                const LinearValue<Sample>* const* rows) {
  const auto *upper = rows[0], *lower = rows[1];
  for (int i = 0; i < Layout::Values(count); ++i) {
    if constexpr (std::is_same_v<Sample, float>)
      dst[Layout::Place(i)] = static_cast<float>(upper[i] * (Real{1} - weight) + lower[i] * Real{weight});
    else
      dst[Layout::Place(i)] = static_cast<Sample>(
          Blend<downShift<Sample>>(upper[i], lower[i], static_cast<int16_t>(linearOne - weight), int16_t(weight)));
  }
}

template <class Sample, class Real = float>
void LinearRows(const LinearJob<Sample>& job) {
  const auto across = ByChannels(job.channels, LinearAcross<Sample, 1, Real>, LinearAcross<Sample, 3, Real>,
                                 LinearAcross<Sample, 4, Real>);
  const auto down = KeepsFourth(job) ? LinearDown<Sample, ThreeOfFour, Real> : LinearDown<Sample, AllSamples, Real>;
  FilterRows<2>(
      job,
      [&](const Sample* row, auto* out) { across(row, job.width, job.stride, job.columns, job.columnWeights, out); },
      [&](Sample* dst, auto weight, const auto* rows) { down(dst, DownCount(job), weight, rows); });
}

// ---- Packed 4:2:2 ---------------------------------------------------------------------------------------------------

// This says where the two taps of a value in a filtered row of bytes stand, and the weight of the second.
struct ByteTaps {
  int first, second, weight;
};

inline ByteTaps PairTaps(const PairColumns<uint16_t>& columns, int value) {
  const auto [offset, stride, column] = PairSample(columns, value);
  return {offset, offset + stride, (value % 2 ? columns.chromaWeights : columns.lumaWeights)[2 * column + 1]};
}

inline void LinearPairsAcross(const uint8_t* row, int pairs, const PairColumns<uint16_t>& columns, uint16_t* out) {
  for (int value = 0; value < 4 * pairs; ++value) {
    const auto [first, second, weight] = PairTaps(columns, value);
    out[value] =
        static_cast<uint16_t>(Blend<acrossShift<uint8_t>>(row[first], row[second], linearOne - weight, weight));
  }
}

} // namespace orva::resize
