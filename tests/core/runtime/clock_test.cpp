/*
 * Checks that ORVA_QUERY_SYSTEM_TIME returns the injected clock source while usesWallClock is 0,
 * and local file time that advances with this source while it is 1. The clock source, the
 * configuration and TZ belong to the whole process, so each test resets what it has set.
 */
#include "core/runtime/clock.h"
#include "core/runtime/configuration.h"
#include "platform/program.h"

#include <gtest/gtest.h>

namespace orva {
namespace {

TEST(Clock, FollowsTheWallClockFromTheFirstReadingTakenSo) {
  static int64_t now = 10'000'000;
  SetClockSource([] { return now; });
  EXPECT_EQ(ORVA_QUERY_SYSTEM_TIME(), 10'000'000u);
  configuration.usesWallClock = 1;
  const uint64_t before = platform::LocalFileTime(), first = ORVA_QUERY_SYSTEM_TIME();
  EXPECT_GE(first, before);
  EXPECT_LE(first, platform::LocalFileTime());
  now += 10'000'000;
  EXPECT_EQ(ORVA_QUERY_SYSTEM_TIME() - first, 10'000'000u);
  configuration.usesWallClock = 0;
  EXPECT_EQ(ORVA_QUERY_SYSTEM_TIME(), 20'000'000u);
  configuration.usesWallClock = 1; // the origin stays
  EXPECT_EQ(ORVA_QUERY_SYSTEM_TIME() - first, 10'000'000u);
  configuration.usesWallClock = 0;
  SetClockSource(nullptr);
}

TEST(Clock, FollowsTheTimeZoneOfTheSystem) {
  constexpr uint64_t TicksPerHour = 36'000'000'000;
  const auto timeIn = [](const char* zone) {
    setenv("TZ", zone, 1);
    return platform::LocalFileTime();
  };
  // POSIX counts TZ offsets westwards, so XXX-1 is UTC+1 and XXX-3 is UTC+3. The division drops
  // the moment between both readings.
  const uint64_t before = timeIn("XXX-1"), after = timeIn("XXX-3");
  EXPECT_EQ((after - before) / TicksPerHour, 2u);
  unsetenv("TZ");
}

} // namespace
} // namespace orva
