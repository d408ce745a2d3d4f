#include "engine/source/frame_pace.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace orva::source {

void FramePace::Add(int64_t dts) {
  const int64_t earlier = std::exchange(times[frames % Steps], dts);
  if (++frames > Steps && dts > earlier) shortest = std::min(shortest, dts - earlier);
}

// Frames of a burst are shown a moment late, which is better than thousands of empty places.
double FramePace::RateFor(double stated) const {
  constexpr double Fastest = 120, Rounding = 0.03;
  const double measured = double(Steps) / TicksToSeconds(shortest);
  if (measured <= stated * (1 + Rounding)) return stated;
  const double whole = std::round(measured);
  return std::max(stated, std::min(std::abs(whole / measured - 1) < Rounding ? whole : measured, Fastest));
}

} // namespace orva::source
