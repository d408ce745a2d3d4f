#include "companions/engine/output/drift_correction.h"

#include "companions/engine/output/pcm_sample.h"

#include <algorithm>
#include <cmath>

namespace orva {
namespace {

// The interpolation is linear. The first and the last sample stay as they are, so blocks still join without a click.
void Resample(const PcmFormat& format, const std::vector<uint8_t>& from, std::vector<uint8_t>& to) {
  const uint32_t sampleBytes = format.SampleBytes(), frameBytes = format.FrameBytes();
  const size_t lastIn = from.size() / frameBytes - 1, lastOut = to.size() / frameBytes - 1;
  for (size_t out = 0; out <= lastOut; ++out) {
    const double position = double(out * lastIn) / double(lastOut);
    const size_t in = std::min(size_t(position), lastIn - 1);
    for (size_t channel = 0; channel < frameBytes; channel += sampleBytes) {
      const double before = LoadSample(&from[in * frameBytes + channel], sampleBytes);
      const double after = LoadSample(&from[(in + 1) * frameBytes + channel], sampleBytes);
      StoreSample(int32_t(std::lerp(before, after, position - double(in))), &to[out * frameBytes + channel],
                  sampleBytes);
    }
  }
}

} // namespace

// Audio from a network comes in bursts, and what counts is that the latest block is still in time.
void DriftCorrection::Observe(double delay, double seconds) {
  constexpr double WindowSeconds = 1, SettlingSeconds = 4;
  constexpr double LargestStretch = 0.005; // a twelfth of a semitone
  shortestDelay = std::min(delay, shortestDelay.value_or(delay));
  if ((observedSeconds += seconds) < WindowSeconds) return;
  stretch = std::clamp((wantedDelay - *shortestDelay) / SettlingSeconds, -LargestStretch, LargestStretch);
  shortestDelay.reset();
  observedSeconds = 0;
}

void DriftCorrection::Apply(const PcmFormat& format, std::optional<double> delay, std::vector<uint8_t>& pcm) {
  constexpr int64_t ShortestBlock = 8;
  const int64_t samples = int64_t(pcm.size() / format.FrameBytes());
  if (!delay || samples < ShortestBlock) return;
  Observe(*delay, double(samples) / format.sampleRate);
  owedSamples += stretch * double(samples);
  const int64_t added = int64_t(owedSamples);
  if (!added) return;
  owedSamples -= double(added);
  stretched.resize(size_t(samples + added) * format.FrameBytes());
  Resample(format, pcm, stretched);
  pcm.swap(stretched);
}

} // namespace orva
