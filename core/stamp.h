// A Stamp is the timestamp of a frame or audio block on its way from the host to an encoder.
#pragma once

#include "engine/api/media_types.h"

#include <algorithm>

namespace orva {

// Times of two streams that are no further apart than this are taken to come from one clock.
inline constexpr int64_t SameClock = 10 * TicksPerSecond;

// Returns how much of a stream would have come while so much time has `passed`. Before that, it brought `played` within
// `time`: a host may feed faster than it plays.
constexpr int64_t AsPlayed(int64_t passed, int64_t played, int64_t time) {
  constexpr int64_t Shortest = TicksPerSecond / 4; // in which the speed shows
  return int64_t(double(passed) * std::max(1.0, double(played) / double(std::max(time, Shortest))));
}

struct Stamp {
  uint64_t time = 0;      // 100 ns, on the timeline of the output. Preview only: the host's own timestamp, or 0
  double hostTime = 0;    // seconds, as reported to callbacks
  uint32_t section = 0;   // counts the sections between pauses from 1; 0: the sample is only for the preview
  bool isArrival = false; // the host gave no time, so this is when the sample came

  bool IsForOutput() const { return section != 0; }
  Stamp Later(int64_t span) const {
    return {time + uint64_t(span), hostTime + TicksToSeconds(span), section, isArrival};
  }
  Stamp At(uint64_t otherTime) const { return Later(int64_t(otherTime - time)); }
};

} // namespace orva
