#include "engine/network/slip_guard.h"

#include "engine/stream_times.h"

#include <algorithm>
#include <cstdlib>

namespace orva::network {

SlipGuard::SlipGuard(bool isVideo, int64_t firstTime)
    : mostLeap(isVideo ? TicksPerSecond : TicksPerSecond / 5), // frames may be reordered
      mostStep(isVideo ? MostStepAhead : TicksPerSecond),      // some cameras send a frame every few seconds
      newest(firstTime),
      reached(firstTime) {}

int64_t SlipGuard::Correct(int64_t time, int64_t waited) {
  constexpr int64_t LeastDrift = 1000; // clocks drift apart by less than one part in this many
  waited = std::max<int64_t>(waited, 0);
  reached += waited - waited / LeastDrift;
  const int64_t due = newest + step;
  const bool isStrange = time < newest - mostLeap || time > std::max(reached, due) + mostLeap;
  const auto isNear = [&](int64_t expected) { return std::abs(time - expected) < TicksPerSecond; };
  const bool isConfirmed = strange && (isNear(*strange) || isNear(*strange + waited) || isNear(*strange + strangeStep));
  if (isStrange && !isConfirmed) {
    strangeStep = time - strange.value_or(newest);
    strange = time;
    return newest = due;
  }
  if (isStrange) newest = reached = time; // the sender's clock has started over
  if (time > newest) step = std::min(time - newest, mostStep);
  newest = std::max(newest, time);
  reached = std::max(reached, time);
  strange.reset();
  return time;
}

} // namespace orva::network
