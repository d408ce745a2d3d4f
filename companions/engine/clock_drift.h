// A ClockDrift tells from the stamps of live sound whether its sound card runs faster or slower than the clock. The
// stamps jitter, so what those of some seconds have in common counts.
#pragma once

#include "companions/engine/media_types.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

namespace orva {

class ClockDrift {
 public:
  enum class Change { None, Drop, Repeat };

  // Behind a gap, sound comes back to the clock. The first sound of a recording may have been placed a little early or
  // late, and stays there.
  explicit ClockDrift(bool isBehindGap = false) {
    if (isBehindGap) start = 0;
  }

  // Returns whether a few samples of the next block are to be left out or repeated, which nobody hears. `lateness` is
  // by how much its stamp lies behind the end of the samples so far. Small blocks come often, and most of them stay
  // whole.
  Change Next(int64_t stamp, int64_t lateness) {
    constexpr int64_t LeastDistance = 20 * TicksPerMillisecond, // of two changes
        Unnoticed = 20 * TicksPerMillisecond;
    const int64_t offset = Measure(stamp, lateness);
    if (std::abs(offset) <= Unnoticed || stamp - changedAt < LeastDistance) return Change::None;
    changedAt = stamp;
    return offset < 0 ? Change::Drop : Change::Repeat;
  }
  // Returns by how much all stamps of the latest period were late, or early below 0.
  int64_t Measure(int64_t stamp, int64_t lateness) {
    if (stamp >= periodEnd) BeginPeriod(stamp);
    least = std::min(least, lateness);
    most = std::max(most, lateness);
    return offset;
  }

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
  int64_t changedAt = INT64_MIN / 2;
};

} // namespace orva
