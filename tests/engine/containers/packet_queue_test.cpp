/*
 * Fills a queue that nobody empties and measures how long packets with different times hold up
 * their source.
 */
#include "engine/containers/packet_queue.h"

#include <gtest/gtest.h>

namespace orva::containers {
namespace {

using Clock = std::chrono::steady_clock;

TEST(WriteQueue, OnAHangingDiskHoldsUpOnlyASourceThatRunsAhead) {
  constexpr int64_t Start = 100 * TicksPerSecond, AnHour = 3600 * TicksPerSecond;
  const std::vector<uint8_t> data(1 << 16);
  WriteQueue queue(/*isOffline=*/false);
  ASSERT_TRUE(queue.Allocate(1 << 20));
  const auto timeOfPush = [&](int64_t dts) {
    const Clock::time_point before = Clock::now();
    // The push succeeds even without room; the waiting happens in `AwaitRoom`, so both are timed
    // together.
    EXPECT_TRUE(queue.Push({.dts = dts, .data = data}));
    queue.AwaitRoom();
    return std::chrono::duration<double>(Clock::now() - before).count();
  };
  while (queue.HasRoom()) timeOfPush(Start);
  EXPECT_LT(timeOfPush(Start - AnHour), 2) << "late audio";
  EXPECT_LT(timeOfPush(Start + 1), 2) << "the next frame";
  // A second ahead of the rest means that the source can afford to wait.
  EXPECT_GT(timeOfPush(Start + TicksPerSecond), 0.5) << "one that comes too early";
}

} // namespace
} // namespace orva::containers
