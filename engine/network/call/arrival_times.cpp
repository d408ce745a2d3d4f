/*
 * Extends the sender's 32-bit RTP times to a running 64-bit time, and keeps the least delay of
 * arrival against it over the current period and the one before.
 */
#include "engine/network/call/arrival_times.h"

#include <utility>

namespace orva::call {
namespace {

constexpr int64_t Second = 1'000'000'000;

} // namespace

void ArrivalTimes::Take(uint32_t rtpTime, int64_t now) {
  constexpr int64_t LongestStall = 10 * Second; // beyond that the sender has begun its clock anew
  mediaTime += StepTo(rtpTime);
  latestRtpTime = rtpTime;
  arrival = now;
  const int64_t way = arrival - mediaTime;
  const bool isOtherClock = !periodEnd || way - Way() > LongestStall;
  if (isOtherClock) least = way;
  // For a new clock `least` is already `way`, so both minimums forget the old one.
  if (isOtherClock || arrival >= periodEnd) {
    leastBefore = std::exchange(least, way);
    periodEnd = arrival + Second;
  }
  least = std::min(least, way);
}

bool ArrivalTimes::IsStalled() const { return arrival - mediaTime - Way() > Second / 2; }

int64_t ArrivalTimes::StepTo(uint32_t rtpTime) const {
  // The signed difference survives wrapping: from 0xFFFFFFF0 to 0x10 is a step of 32. A packet
  // that comes out of order gives a negative step.
  return int64_t(int32_t(rtpTime - latestRtpTime)) * Second / clockRate;
}

} // namespace orva::call
