/*
 * Checks that packets of two tracks leave the interleaver in order of time although both tracks
 * jump by 15 seconds and the audio runs one packet behind.
 */
#include "engine/containers/interleaver.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace orva::test {
namespace {

// The encoder of the audio still holds a packet from before the outage.
TEST(Interleaver, KeepsTheOrderBehindAnOutage) {
  constexpr int64_t Step = TicksPerSecond / 25, Outage = 15 * TicksPerSecond;
  containers::Tracks tracks;
  tracks[0].emplace(), tracks[containers::FirstAudioTrack].emplace();
  containers::Interleaver interleaver(tracks, TicksPerSecond, 0, /*adaptsWait=*/true);
  std::vector<int64_t> times;
  const auto add = [&](uint32_t track, int number) {
    // Packet 49 is at 1.96 s and packet 50 at 17 s. The video jumps first, and audio packet 49
    // comes only afterwards.
    const int64_t time = number * Step + (number < 50 ? 0 : Outage);
    interleaver.Add({.track = track, .dts = time, .pts = time});
    while (const containers::TrackPacket* next = interleaver.Next(false)) {
      times.push_back(next->dts);
      interleaver.Pop(next->track);
    }
  };
  for (int number = 0; number < 100; ++number) {
    add(0, number);
    if (number) add(containers::FirstAudioTrack, number - 1);
  }
  // Of the 199 packets added, a few may still wait for the other track.
  EXPECT_GT(times.size(), 190u);
  EXPECT_TRUE(std::ranges::is_sorted(times));
}

} // namespace
} // namespace orva::test
