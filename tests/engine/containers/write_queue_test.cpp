/*
 * Checks how the write queue treats its source when nothing is taken out, and what remains in it
 * when a push is refused after the end.
 */
#include "engine/containers/write_queue.h"

#include <algorithm>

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
    // Pushing succeeds even into a full queue. The delay is in `AwaitRoom`, which is why the time
    // covers both calls.
    EXPECT_TRUE(queue.Push({.dts = dts, .data = data}));
    queue.AwaitRoom();
    return std::chrono::duration<double>(Clock::now() - before).count();
  };
  while (queue.HasRoom()) timeOfPush(Start);
  EXPECT_LT(timeOfPush(Start - AnHour), 2) << "late audio";
  EXPECT_LT(timeOfPush(Start + 1), 2) << "the next frame";
  EXPECT_GT(timeOfPush(Start + TicksPerSecond), 0.5) << "one that comes too early";
}

TEST(WriteQueue, KeepsWhatWaitsWhenItsEndOvertakesALargePacket) {
  // The large packet has twice the size that was allocated, so the queue could not take it as it
  // is.
  const std::vector<uint8_t> small(1000, 7), large(2 << 20);
  WriteQueue queue(/*isOffline=*/true);
  ASSERT_TRUE(queue.Allocate(1 << 20));
  ASSERT_TRUE(queue.Push({.dts = 5, .data = small}));
  // The end comes first, so the large packet is refused. The small one must still be there, with
  // its time and bytes intact.
  queue.End();
  EXPECT_FALSE(queue.Push({.dts = 6, .data = large}));
  const std::optional<TrackPacket> first = queue.Front();
  ASSERT_TRUE(first);
  EXPECT_EQ(first->dts, 5);
  ASSERT_EQ(first->data.size(), small.size());
  EXPECT_TRUE(std::ranges::equal(first->data, small));
}

} // namespace
} // namespace orva::containers
