#include "engine/api/pcm_stretcher.h"

#include "engine/pcm_sample.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <numbers>

namespace orva {
namespace {

constexpr int Reach = 8; // samples on either side; fewer would dull a high tone for a moment

// Returns the weights of the samples around a position between two of them. `fraction` is the distance from the first
// of these two, in samples. That is sin(x) / x under a window. The sine is the same for all samples but for its sign,
// and its height cancels out.
std::array<double, 2 * Reach> WeightsAt(double fraction) {
  using Phase = std::complex<double>;
  static const Phase step = std::polar(1.0, -std::numbers::pi / Reach);
  std::array<double, 2 * Reach> weights = {};
  if (fraction == 0) return weights[Reach - 1] = 1, weights;
  double sum = 0, distance = fraction + Reach - 1;
  Phase phase = std::polar(1.0, std::numbers::pi / Reach * distance);
  for (int i = 0; i < 2 * Reach; ++i, --distance, phase *= step)
    sum += weights[i] = (i % 2 ? 1 : -1) * (1 + phase.real()) / distance;
  for (double& weight : weights) weight /= sum;
  return weights;
}

void Stretch(const PcmFormat& format, Bytes from, std::vector<uint8_t>& to) {
  const uint32_t sampleBytes = format.SampleBytes(), frameBytes = format.FrameBytes();
  const int64_t lastIn = int64_t(from.size() / frameBytes) - 1, lastOut = int64_t(to.size() / frameBytes) - 1;
  const double halfStep = std::ldexp(0.5, int(32 - format.bitsPerSample)); // of a sample that fills the word
  for (int64_t out = 0; out <= lastOut; ++out) {
    const int64_t in = out * lastIn / lastOut;
    const std::array weights = WeightsAt(double(out * lastIn % lastOut) / double(lastOut));
    for (size_t channel = 0; channel < frameBytes; channel += sampleBytes) {
      double value = halfStep;
      for (int i = 0; i < 2 * Reach; ++i) {
        const int64_t frame = std::clamp<int64_t>(in + i - Reach + 1, 0, lastIn);
        value += weights[i] * LoadSample(&from[size_t(frame) * frameBytes + channel], sampleBytes);
      }
      StoreSample(int32_t(std::clamp<double>(std::floor(value), INT32_MIN, INT32_MAX)),
                  &to[size_t(out) * frameBytes + channel], sampleBytes);
    }
  }
}

} // namespace

void PcmStretcher::MakeUpFor(double missing, double within) {
  constexpr double LargestStretch = 0.005; // a twelfth of a semitone
  stretch = std::clamp(missing / within, -LargestStretch, LargestStretch);
}

Bytes PcmStretcher::Apply(const PcmFormat& format, Bytes pcm) {
  constexpr int64_t ShortestBlock = 8;
  const int64_t frames = int64_t(pcm.size() / format.FrameBytes());
  pendingFrames += stretch * double(frames);
  const int64_t added = int64_t(pendingFrames);
  if (!added || frames < ShortestBlock) return pcm;
  pendingFrames -= double(added);
  stretched.resize(size_t(frames + added) * format.FrameBytes());
  Stretch(format, pcm, stretched);
  return stretched;
}

} // namespace orva
