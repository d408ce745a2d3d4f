#include "companions/call/arrival_times.h"

#include <gtest/gtest.h>

namespace orva::call {
namespace {

TEST(ArrivalTimes, BelieveADelayOnlyWhenItLasts) {
  constexpr int64_t Millisecond = 1'000'000, Way = 10 * Millisecond, Most = 75 * Millisecond, Long = 300 * Millisecond;
  constexpr int Stall = 100, EndOfStall = 110, LongerWay = 200, Believed = 301, OtherClock = 400, End = 450;
  ArrivalTimes times(8000, Most);
  for (int packet = 0; packet < End; ++packet) {
    const int64_t sent = (1000 + packet * 20) * Millisecond;
    const bool isLate = (packet >= Stall && packet < EndOfStall) || packet >= LongerWay;
    const int64_t arrival = sent + Way + packet % 3 * Millisecond + (isLate ? Long : 0);
    const uint32_t rtpTime = uint32_t(packet * 160) - 5000 + (packet >= OtherClock ? 1'000'000 : 0);
    const bool isLimited = isLate && packet < Believed;
    if (packet < LongerWay || packet >= Believed) {
      EXPECT_EQ(times.TimeOf(rtpTime, arrival), isLimited ? sent + Way + Most : arrival) << packet;
    } else {
      EXPECT_GE(times.TimeOf(rtpTime, arrival), sent + Way + Most) << packet;
    }
  }
}

} // namespace
} // namespace orva::call
