// A ClockDrift tells from the stamps of live audio whether its sound card runs faster or slower than the clock. The
// stamps jitter, so what those of some seconds have in common counts.
#pragma once

#include "engine/api/media_types.h"

#include <algorithm>
#include <optional>

namespace orva {

class ClockDrift {
 public:
  // After a gap, the audio is in step with the clock again. The first audio of a recording may have been placed a
  // little early or late, and stays there.
  explicit ClockDrift(bool isBehindGap = false) {
    if (isBehindGap) start = 0;
  }

  // Returns by how much all stamps of the latest period were late, or early below 0. `lateness` is by how much this one
  // lies behind the end of the samples so far.
  int64_t Measure(int64_t stamp, int64_t lateness) {
    if (stamp >= periodEnd) BeginPeriod(stamp);
    least = std::min(least, lateness);
    most = std::max(most, lateness);
    return offset;
  }
  void Settle() { offset = 0; } // It was no drift, and the next stamps are measured without it.

 private:
  void BeginPeriod(int64_t stamp) {
    constexpr int64_t Period = 3 * TicksPerSecond, MostAtStart = 50 * TicksPerMillisecond;
    const bool isFirst = periodEnd == INT64_MIN;
    periodEnd = stamp + Period;
    if (isFirst) return;
    if (!start) start = std::clamp(least, -MostAtStart, MostAtStart);
    offset = std::min<int64_t>(most - *start, 0) + std::max<int64_t>(least - *start, 0);
    least = INT64_MAX;
    most = INT64_MIN;
  }

  int64_t periodEnd = INT64_MIN;
  int64_t least = INT64_MAX, most = INT64_MIN; // lateness in the period
  std::optional<int64_t> start;                // lateness at first
  int64_t offset = 0;                          // follows from the period before
};

} // namespace orva
