#include "engine/output/drift_correction.h"

#include <algorithm>

namespace orva {

// Audio from a network comes in bursts, and what counts is that the latest block is still in time.
void DriftCorrection::Observe(double delay, double seconds) {
  constexpr double WindowSeconds = 1, SettlingSeconds = 4;
  shortestDelay = std::min(delay, shortestDelay.value_or(delay));
  if ((observedSeconds += seconds) < WindowSeconds) return;
  stretcher.MakeUpFor(wantedDelay - *shortestDelay, SettlingSeconds);
  shortestDelay.reset();
  observedSeconds = 0;
}

void DriftCorrection::Apply(const PcmFormat& format, std::optional<double> delay, std::vector<uint8_t>& pcm) {
  if (!delay) return;
  Observe(*delay, double(pcm.size() / format.FrameBytes()) / format.sampleRate);
  if (const Bytes stretched = stretcher.Apply(format, pcm); stretched.data() != pcm.data())
    pcm.assign(stretched.begin(), stretched.end());
}

} // namespace orva
