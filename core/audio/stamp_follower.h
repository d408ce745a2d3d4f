// A StampFollower keeps audio in step with its stamps where its sound card has a clock of its own. Where the clocks
// agree, no sample is touched.
#pragma once

#include "core/audio/pcm.h"
#include "engine/api/clock_drift.h"
#include "engine/api/pcm_stretcher.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

namespace orva {

class StampFollower {
 public:
  static constexpr double Settling = 12; // seconds; a drift shows only some seconds later

  // `lateness` is by how much this stamp lies behind the end of the audio so far, which has been stretched already.
  void Compare(int64_t stamp, int64_t lateness) {
    constexpr int64_t Unnoticed = 2 * TicksPerMillisecond, LargestDrift = TicksPerSecond / 30;
    if (!base) base = lateness;
    int64_t missing = drift.Measure(stamp, lateness - *base);
    // No clock drifts so far in a few seconds. There was a gap, or the host feeds audio faster than it plays.
    if (std::abs(missing) > LargestDrift) {
      *base += std::exchange(missing, 0);
      drift.Settle();
    }
    stretcher.MakeUpFor(TicksToSeconds(missing - std::clamp(missing, -Unnoticed, Unnoticed)), Settling);
  }
  PcmBytes Stretch(const PcmFormat& format, PcmBytes pcm) { return stretcher.Apply(format, pcm); }

 private:
  std::optional<int64_t> base; // without any drift
  ClockDrift drift;
  PcmStretcher stretcher;
};

} // namespace orva
