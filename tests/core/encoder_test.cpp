#include "core/encoder.h"

#include <gtest/gtest.h>

namespace orva {
namespace {

TEST(Encoder, RefusesValuesOutOfRangeAndStoresNothing) {
  struct Case {
    uint32_t EncoderSettings::*member;
    uint32_t value;
  };
  const Case cases[] = {{&EncoderSettings::format, 43}, {&EncoderSettings::profile, 5}, {&EncoderSettings::level, 63},
                        {&EncoderSettings::mode, 5},    {&EncoderSettings::type, 6},    {&EncoderSettings::format, video::H264Stereo}};
  for (const Case& c : cases) {
    CAVEncoder encoder;
    EncoderSettings wanted = KeepAllSettings();
    wanted.bitRate = 1;
    wanted.*c.member = c.value;
    EXPECT_EQ(encoder.SetVideoProperty(wanted, nullptr, nullptr), 5u) << c.value;
    EXPECT_EQ(encoder.GetVideoSettings().bitRate, 12582912u);
  }
}

TEST(Encoder, KeepsWhatIsNotGivenAndLimitsTheRest) {
  CAVEncoder encoder;
  EncoderSettings wanted = KeepAllSettings();
  wanted.quality = 20000;
  wanted.gop = 300;
  ASSERT_EQ(encoder.SetVideoPropertyEx(wanted, nullptr, nullptr), 0u);
  const EncoderSettings stored = encoder.GetVideoSettings();
  EXPECT_EQ(stored.quality, 10000u);
  EXPECT_EQ(stored.gop, 255u);
  EXPECT_EQ(stored.level, 41u);
  EXPECT_EQ(stored.multiThread, 1u); // software encoders use all threads unless told otherwise
}

TEST(Encoder, BroadcastPresetFollowsTheFrameRate) {
  CAVEncoder encoder;
  encoder.frameRate = 29.97;
  EncoderSettings wanted = KeepAllSettings();
  wanted.complexity = 7;
  ASSERT_EQ(encoder.SetVideoPropertyEx(wanted, nullptr, nullptr), 0u);
  const EncoderSettings stored = encoder.GetVideoSettings();
  EXPECT_EQ(stored.gop, 60u);
  EXPECT_EQ(stored.complexity, 3u);
  EXPECT_EQ(stored.level, 42u);
  EXPECT_EQ(stored.bFrames, 3u);
}

} // namespace
} // namespace orva
