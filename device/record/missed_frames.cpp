/*
 * Derives the number of lost frames from the gap between two source times, provided that the work
 * on the earlier frame overran.
 */
#include "device/record/missed_frames.h"

#include <cmath>

namespace orva::device {

void MissedFrames::BeginFrame(double time) {
  constexpr double Farthest = 3600; // a clock that jumped
  const double steps = period > 0 ? (time - latest) / period : 0;
  // With a period of 0.04 s, a gap of 0.12 s is 3 steps, so 2 frames are missed.
  if (wasBusy && time - latest < Farthest && steps > 1.5) missed += uint64_t(std::lround(steps)) - 1;
  latest = time;
  begun = Clock::now();
  ++taken;
}

} // namespace orva::device
