/*
 * Lets a packet count as at most mostDelay later than the least way of this period and the last
 * would have it; a way off by over a second starts anew.
 */
#include "companions/engine/network/call/arrival_times.h"

#include <cstdlib>
#include <utility>

namespace orva::call {

int64_t ArrivalTimes::TimeOf(uint32_t rtpTime, int64_t arrival) {
  constexpr int64_t Second = 1'000'000'000;
  // Signed, so 0xFFFFFFFF to 1 is 2 ticks.
  mediaTime += int64_t(int32_t(rtpTime - lastRtpTime)) * Second / clockRate;
  lastRtpTime = rtpTime;
  int64_t way = arrival - mediaTime;
  const bool isSameClock = periodEnd && std::abs(way - std::min(least, leastBefore)) <= Second;
  if (!isSameClock) {
    mediaTime = 0;
    least = way = arrival;
  }
  if (!isSameClock || arrival >= periodEnd) {
    leastBefore = std::exchange(least, way);
    periodEnd = arrival + Second;
  }
  least = std::min(least, way);
  return std::min(arrival, mediaTime + std::min(least, leastBefore) + mostDelay);
}

} // namespace orva::call
