#include "core/runtime/clock.h"
#include "core/runtime/configuration.h"

#include <gtest/gtest.h>

namespace orva {
namespace {

int64_t counter;
uint64_t wallTime = 1000;
const ClockSource source = {[] { return counter; }, 3000000, [] { return wallTime; }};

class ClockTest : public testing::Test {
 protected:
  void SetUp() override { SetClockSource(&source); }
  void TearDown() override {
    SetClockSource(nullptr);
    configuration.usesWallClock = 0;
  }
};

TEST_F(ClockTest, CountsIn100Nanoseconds) {
  counter = 3000000;
  EXPECT_EQ(ORVA_QUERY_SYSTEM_TIME(), 10000000u);
  counter = int64_t(3000000) * 86400 * 365 * 3 + 3; // the clock must be exact after years too
  EXPECT_EQ(ORVA_QUERY_SYSTEM_TIME(), uint64_t(10000000) * 86400 * 365 * 3 + 10);
}

TEST_F(ClockTest, NeverGoesNegative) {
  counter = 6000000;
  const uint64_t good = ORVA_QUERY_SYSTEM_TIME();
  counter = -6000000;
  EXPECT_EQ(ORVA_QUERY_SYSTEM_TIME(), good);
}

TEST_F(ClockTest, FollowsWallClockFromTheFirstReadingTakenSo) {
  counter = 3000000;
  ORVA_QUERY_SYSTEM_TIME();
  wallTime += 5000; // the library has been in use for a while
  configuration.usesWallClock = 1;
  const uint64_t first = ORVA_QUERY_SYSTEM_TIME();
  EXPECT_EQ(first, wallTime);
  counter = 6000000;
  EXPECT_EQ(ORVA_QUERY_SYSTEM_TIME() - first, 10000000u);
  configuration.usesWallClock = 0;
  EXPECT_EQ(ORVA_QUERY_SYSTEM_TIME(), 20000000u);
  configuration.usesWallClock = 1; // the origin stays
  EXPECT_EQ(ORVA_QUERY_SYSTEM_TIME() - first, 10000000u);
}

} // namespace
} // namespace orva
