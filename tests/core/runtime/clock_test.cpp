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

} // namespace
} // namespace orva
