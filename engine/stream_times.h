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

inline constexpr int MostReordered = 16; // frames, in all codecs

} // namespace orva
