// A ClockDrift tells from the stamps of live sound whether its sound card runs faster or slower than the clock. The
// stamps jitter, so what those of some seconds have in common counts.
#pragma once

#include "companions/engine/media_types.h"

#include <algorithm>

namespace orva {

class ClockDrift {
 public:
  enum class Change { None, Drop, Repeat };

  // Returns whether a few samples of the next block are to be left out or repeated, which nobody hears. `lateness` is
  // by how much its stamp lies behind the end of the samples so far. Small blocks come often, and most of them stay
  // whole.
  Change Next(int64_t stamp, int64_t lateness) {
    constexpr int64_t Period = 3 * TicksPerSecond, Unnoticed = 20 * TicksPerMillisecond;
    constexpr int64_t LeastDistance = 20 * TicksPerMillisecond; // of two changes
    if (stamp >= periodEnd) {
      change = most < -Unnoticed ? Change::Drop : least > Unnoticed ? Change::Repeat : Change::None;
      periodEnd = stamp + Period;
      least = most = lateness;
    }
    least = std::min(least, lateness);
    most = std::max(most, lateness);
    if (change == Change::None || stamp - changedAt < LeastDistance) return Change::None;
    changedAt = stamp;
    return change;
  }

 private:
  int64_t periodEnd = INT64_MIN;
  int64_t least = 0, most = 0;  // lateness in the period
  Change change = Change::None; // follows from the one before
  int64_t changedAt = INT64_MIN / 2;
};

} // namespace orva
