/*
 * Simulates twenty minutes of sound that runs 200 parts per million fast or slow, with random
 * jitter on each measurement. ClockDrift turns the jittered lateness into a correction,
 * PcmStretcher applies it to the next block, and the length that comes out feeds the next
 * lateness. Uncorrected, the sound would end 0.24 s off, while the test allows less than 10 ms.
 */
#include "engine/api/clock_drift.h"
#include "engine/api/pcm_stretcher.h"

#include <gtest/gtest.h>
#include <random>

namespace orva::test {
namespace {

TEST(ClockDrift, AudioInBlocksOfAnyLengthStaysWithTheClock) {
  constexpr int64_t Minutes = 20, SampleRate = 48000;
  constexpr int64_t MostJitter = 5 * TicksPerMillisecond, Unnoticed = 10 * TicksPerMillisecond;
  std::minstd_rand random;
  for (const int partsPerMillion : {200, -200})
    for (const int64_t block : {64, 480, 1600}) {
      SCOPED_TRACE(std::to_string(partsPerMillion) + ", " + std::to_string(block));
      ClockDrift drift;
      PcmStretcher stretcher;
      const std::vector<uint8_t> pcm(size_t(block), 0x80);
      int64_t taken = 0, written = 0, farthest = 0;
      for (int64_t time = 0; time < 60 * Minutes * TicksPerSecond; taken += block) {
        time = taken * TicksPerSecond / SampleRate * 1'000'000 / (1'000'000 + partsPerMillion);
        const int64_t lateness = time - written * TicksPerSecond / SampleRate;
        farthest = std::max(farthest, std::abs(lateness));
        const int64_t jitter = random() % MostJitter;
        stretcher.MakeUpFor(TicksToSeconds(drift.Measure(time + jitter, lateness + jitter)), /*within=*/12);
        // With one channel of 8 bits, bytes and samples are the same count.
        written += int64_t(stretcher.Apply({1, 8, SampleRate}, pcm).size());
      }
      EXPECT_LT(farthest, Unnoticed);
    }
}

} // namespace
} // namespace orva::test
