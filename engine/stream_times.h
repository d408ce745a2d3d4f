// What the times of a stream may do, wherever it comes from.
#pragma once

#include "engine/api/media_types.h"

#include <limits>

namespace orva {

inline constexpr int64_t NoTime = std::numeric_limits<int64_t>::min(); // as libavformat has it

// Some 900 years: sums of times that are nearer to 0 than this can't overflow.
inline constexpr int64_t FarthestTime = SecondsToTicks(std::numeric_limits<double>::infinity());
constexpr bool IsTime(int64_t time) { return time > -FarthestTime && time < FarthestTime; }

// A stream goes on as long as the step from one time to the next is within these bounds: reordered frames step back a
// little, and encoders leave gaps. Else the sender's clock has started over. `waited` has passed meanwhile.
inline constexpr int64_t MostStepBack = TicksPerSecond, MostStepAhead = 10 * TicksPerSecond;
constexpr bool GoesOn(int64_t step, int64_t waited) { return step >= -MostStepBack && step <= waited + MostStepAhead; }

// The clock of a transport stream has 33 bits, and wraps after 26.5 hours. A demuxer counts on then, but one that
// begins later has missed that. So of all offsets that may be meant between the times of two, this returns the nearest
// to `expected`.
constexpr int64_t AcrossWraps(int64_t offset, int64_t expected) {
  constexpr int64_t Wrap = (int64_t(1) << 33) * (TicksPerSecond / 10000) / 9;
  const int64_t error = expected - offset;
  return offset + (error + (error < 0 ? -Wrap : Wrap) / 2) / Wrap * Wrap;
}

inline constexpr int MostReordered = 16;                         // frames, in all codecs
inline constexpr int64_t LeastFrameStep = TicksPerSecond / 1000; // between DTS, which differ in every time base then

} // namespace orva
