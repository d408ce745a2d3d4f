// This tests playback on a sound card whose clock is wrong.
#include "engine/output/drift_correction.h"
#include "tests/support/patterns.h"

#include <cstring>
#include <gtest/gtest.h>
#include <random>

namespace orva::test {
namespace {

constexpr double WantedDelay = 0.1;

TEST(DriftCorrection, KeepsTheDelayOverHours) {
  // One channel at 2000 Hz keeps three simulated hours cheap: a block is 0.025 seconds, which
  // makes 432000 blocks a case.
  constexpr PcmFormat Format = {1, 16, 2000};
  constexpr size_t BlockSamples = 50;
  constexpr double BlockSeconds = double(BlockSamples) / Format.sampleRate, Hours = 3;
  const struct {
    double cardSpeed, firstDelay, jitter;
  } cases[] = {{1.0003, 0.1, 0}, {0.9997, 0.1, 0}, {1.002, 0.02, 0}, {0.998, 0.3, 0}, {1.0001, 0.1, 0.02}};
  for (const auto& [cardSpeed, firstDelay, jitter] : cases) {
    SCOPED_TRACE(cardSpeed);
    DriftCorrection correction(WantedDelay);
    // The default seed gives the same jitter in each run.
    std::minstd_rand random;
    std::vector<uint8_t> pcm;
    double delay = firstDelay, worstError = 0; // delay of a block that comes on time
    for (double time = 0; time < Hours * 3600; time += BlockSeconds) {
      pcm.resize(BlockSamples * Format.FrameBytes());
      // A late block finds less audio waiting, so jitter only lowers the delay that is passed in.
      // Apply changes the length of pcm, which is why it is resized before each call.
      correction.Apply(Format, delay - jitter * std::generate_canonical<double, 16>(random), pcm);
      // The card takes time to play what Apply returned, while one block's time passes. At a speed
      // of 1.0003 and without correction, the delay would shrink by 0.3 ms a second, and 0.1
      // seconds would be used up after about 333.
      delay += double(pcm.size() / Format.FrameBytes()) / Format.sampleRate / cardSpeed - BlockSeconds;
      // Two minutes are left for settling: by stretching alone, at 0.4 percent against a drift of
      // 0.2, getting from 0.3 to 0.1 takes at least 100 seconds. With jitter the latest blocks
      // should have the wanted delay, so a punctual one has 0.12.
      if (time > 120) worstError = std::max(worstError, std::abs(delay - jitter - WantedDelay));
    }
    EXPECT_LT(worstError, 0.01);
  }
}

TEST(DriftCorrection, StretchesWithoutAClickAndKeepsTheChannelsApart) {
  constexpr PcmFormat Format = {2, 16, 48000};
  constexpr size_t BlockSamples = 1024, Blocks = 200;
  // The delay never reacts here, so the correction stays at its limit: too little delay lengthens
  // the sound, too much shortens it.
  for (const double delay : {0.0, 0.19}) {
    DriftCorrection correction(WantedDelay);
    std::vector<int16_t> heard;
    for (size_t block = 0; block < Blocks; ++block) {
      std::vector<int16_t> tone = Tone(1000, Format.sampleRate, 2, block * BlockSamples, BlockSamples);
      // A constant on the right shows at once if samples of the two channels are mixed or swapped.
      for (size_t right = 1; right < tone.size(); right += 2) tone[right] = -77;
      std::vector<uint8_t> pcm(tone.size() * 2);
      std::memcpy(pcm.data(), tone.data(), pcm.size());
      correction.Apply(Format, delay, pcm);
      heard.resize(heard.size() + pcm.size() / 2);
      std::memcpy(&heard[heard.size() - pcm.size() / 2], pcm.data(), pcm.size());
    }
    EXPECT_NEAR(double(heard.size() / 2) / (Blocks * BlockSamples), delay ? 0.996 : 1.004, 0.001);
    // A pure tone of this pitch and level bends by at most 281 from one sample to the next.
    for (size_t left = 4; left < heard.size(); left += 2) {
      // This second difference is at most 16384 * (2 * pi * 1000 / 48000)^2 = 281 for the tone.
      // The limit leaves 39 for interpolation, and a jump where blocks meet would exceed it.
      ASSERT_LT(std::abs(heard[left] - 2 * heard[left - 2] + heard[left - 4]), 320) << left;
      ASSERT_EQ(heard[left + 1], -77);
    }
  }
}

TEST(DriftCorrection, SkipsWhatHasWaitedForADeviceToWake) {
  constexpr PcmFormat Format = {1, 16, 2000};
  constexpr double BlockSeconds = 0.02;
  DriftCorrection correction(WantedDelay);
  // The surplus is 0.4 seconds, and stretching by 0.4 percent would remove just 6 ms in the 1.5
  // seconds simulated. Audio has to be dropped.
  double delay = 0.5;
  for (double time = 0; time < 1.5; time += BlockSeconds) {
    std::vector<uint8_t> pcm(size_t(BlockSeconds * Format.sampleRate) * Format.FrameBytes());
    correction.Apply(Format, delay, pcm);
    delay += double(pcm.size() / Format.FrameBytes()) / Format.sampleRate - BlockSeconds;
  }
  EXPECT_NEAR(delay, WantedDelay, 0.01);
}

} // namespace
} // namespace orva::test
