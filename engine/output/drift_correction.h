// A sound card has a clock of its own. Without a correction, audio would be heard ever later than its video, or the
// card would run out of samples again and again. DriftCorrection stretches the audio, so that its delay stays the same.
// What a device has left waiting, such as a speaker that had to wake up, it skips.
#pragma once

#include "engine/api/pcm_stretcher.h"

#include <optional>
#include <vector>

namespace orva {

class DriftCorrection {
 public:
  explicit DriftCorrection(double wantedDelay) : wantedDelay(wantedDelay) {} // seconds

  // `delay` is the seconds from the arrival of this audio until the card gets to it, and empty while the card stands
  // still.
  void Apply(const PcmFormat& format, std::optional<double> delay, std::vector<uint8_t>& pcm);

 private:
  void Observe(double delay, double seconds);

  const double wantedDelay;
  std::optional<double> shortestDelay; // of the audio that was observed since the stretch was set ...
  double observedSeconds = 0;          // ... which is so long
  double surplusSeconds = 0;           // of audio that is to be skipped
  PcmStretcher stretcher;
};

} // namespace orva
