// This header has ticks as a unit of std::chrono, for code that meets a clock.
#pragma once

#include "engine/api/media_types.h"

#include <chrono>

namespace orva {

using Ticks = std::chrono::duration<int64_t, std::ratio<1, TicksPerSecond>>;
using FractionalTicks = std::chrono::duration<double, Ticks::period>; // for spans that are scaled by a playback rate

// Returns the ticks since the clock's epoch.
template <class Clock = std::chrono::steady_clock>
int64_t NowInTicks() {
  return std::chrono::duration_cast<Ticks>(Clock::now().time_since_epoch()).count();
}

} // namespace orva
