#include "core/encoder.h"

#include <gtest/gtest.h>

#include <functional>

namespace orva {
namespace {

TEST(Encoder, RefusesValuesOutOfRangeAndStoresNothing) {
  struct Case {
    uint32_t EncoderSettings::*member;
    uint32_t value;
  };
  const Case cases[] = {{&EncoderSettings::format, 43}, {&EncoderSettings::profile, 5},
                        {&EncoderSettings::level, 63},  {&EncoderSettings::mode, 5},
                        {&EncoderSettings::type, 6},    {&EncoderSettings::format, video::H264Stereo}};
  for (const Case& c : cases) {
    CAVEncoder encoder;
    EncoderSettings wanted = KeepAllSettings();
    wanted.bitRate = 1;
    wanted.*c.member = c.value;
    EXPECT_EQ(encoder.SetVideoProperty(wanted), 5u) << c.value;
    EXPECT_EQ(encoder.GetVideoSettings().bitRate, 12582912u);
  }
}

TEST(Encoder, KeepsWhatIsNotGivenAndLimitsTheRest) {
  CAVEncoder encoder;
  EncoderSettings wanted = KeepAllSettings();
  wanted.quality = 20000;
  wanted.gop = 300;
  ASSERT_EQ(encoder.SetVideoPropertyEx(wanted), 0u);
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
  ASSERT_EQ(encoder.SetVideoPropertyEx(wanted), 0u);
  const EncoderSettings stored = encoder.GetVideoSettings();
  EXPECT_EQ(stored.gop, 60u);
  EXPECT_EQ(stored.complexity, 3u);
  EXPECT_EQ(stored.level, 42u);
  EXPECT_EQ(stored.bFrames, 3u);
}

TEST(Encoder, HardwareSettersTakeTheAspectOnlyWholeAndPlainSettersClearTheGeometry) {
  CAVEncoder encoder;
  EncoderSettings wanted = KeepAllSettings();
  wanted.type = uint32_t(EncoderType::Device);
  wanted.aspect[0] = 16;
  wanted.cropX = wanted.cropY = 2, wanted.cropWidth = wanted.cropHeight = 64, wanted.frameSkip = 3;
  ASSERT_EQ(encoder.SetVideoHardwareEncoderPropertyEx(wanted), 0u);
  EXPECT_EQ(encoder.GetVideoSettings().aspect[0], 0u);
  EXPECT_EQ(encoder.GetVideoSettings().multiThread, 0u);
  ASSERT_TRUE(encoder.Create());
  EXPECT_FALSE(encoder.HasVideo());
  EXPECT_EQ(encoder.CropInForce().x + encoder.CropInForce().width, 66u);
  ASSERT_EQ(encoder.SetVideoProperty(wanted), 0u);
  EXPECT_EQ(encoder.GetVideoSettings().aspect[0], 16u);
  EXPECT_EQ(encoder.GetVideoSettings().cropWidth + encoder.GetVideoSettings().frameSkip, 0u);
}

void SetFormat(CAVEncoder& encoder, const EncoderSettings& settings, uint32_t audioFormat) {
  encoder.colorSpace = color::Yv12, encoder.width = encoder.height = 64, encoder.frameRate = 30;
  encoder.channels = 2, encoder.bitsPerSample = 16, encoder.sampleRate = 48000;
  ASSERT_EQ(encoder.SetVideoPropertyEx(settings), 0u);
  ASSERT_EQ(encoder.SetAudioPropertyEx(audioFormat, Keep), 0u);
}

TEST(Encoder, PacingLeavesFramesOutButNoRequestForAKeyFrame) {
  struct Case {
    uint32_t frameSkip, targetFrameRate;
    std::string expected; // K a key frame, p another frame, - left out; the eighth frame asks for a key frame
  };
  const Case cases[] = {{0, 0, "KppppppKpppp"}, {2, 0, "K--p--p--K--"}, {0, 25, "-Kpppp-Kpppp"}};
  const std::vector<uint8_t> gray(FrameBytes(color::Yv12, 64, 64), 128);
  for (const Case& c : cases) {
    CAVEncoder encoder;
    SetFormat(encoder, {.frameSkip = c.frameSkip, .targetFrameRate = c.targetFrameRate}, audio::Pcm);
    ASSERT_TRUE(encoder.Create());
    encoder.SetPacing({.inputRate = 30, .outputRate = c.targetFrameRate});
    std::string seen;
    for (uint64_t i = 0; i < c.expected.size(); ++i) {
      Packet out;
      ASSERT_TRUE(encoder.EncodeVideo(PlanesInMemory(color::Yv12, 64, 64, gray.data()), i, i == 7, &out));
      seen += !out.length ? '-' : out.keyFrame ? 'K' : 'p';
    }
    EXPECT_EQ(seen, c.expected);
  }
}

TEST(Encoder, CountsAsInUseFromCreateToDestroyWhateverItsTypeBecomes) {
  const uint32_t before = EncodersInUse(EncoderType::Software, 0);
  CAVEncoder encoder;
  SetFormat(encoder, {}, audio::Aac);
  ASSERT_TRUE(encoder.Create());
  EXPECT_EQ(EncodersInUse(EncoderType::Software, 0), before + 1);
  ASSERT_EQ(encoder.SetVideoProperty({.type = uint32_t(EncoderType::Intel)}), 0u);
  encoder.Destroy(false);
  EXPECT_EQ(EncodersInUse(EncoderType::Software, 0), before);
  EXPECT_EQ(EncodersInUse(EncoderType::Intel, 0), 0u);
}

TEST(Encoder, AFailedCreateLeavesNothingOpen) {
  const std::function<void(CAVEncoder&)> faults[] = {
      [](CAVEncoder& e) {
        EXPECT_EQ(e.SetVideoProperty({.type = uint32_t(EncoderType::NvidiaCuda), .format = video::H265}), 0u);
      },
      [](CAVEncoder& e) {
        EXPECT_EQ(e.SetVideoProperty({.format = video::Raw}), 0u);
        e.colorSpace = color::Uyvy;
      },
      [](CAVEncoder& e) { e.width = 1; }, [](CAVEncoder& e) { e.sampleRate = 47000; }};
  for (const auto& fault : faults) {
    CAVEncoder encoder;
    SetFormat(encoder, {}, audio::Aac);
    fault(encoder);
    EXPECT_FALSE(encoder.Create());
    EXPECT_FALSE(encoder.HasVideo() || encoder.HasAudio());
    EXPECT_EQ(EncodersInUse(EncoderType::Software, 0), 0u);
  }
}

TEST(Encoder, AnAudioBlockIsOneFrameOfTheCodecAtAnySampleWidth) {
  for (const auto& [format, bits, bytes] : {std::tuple{audio::Aac, 16u, 4096u},
                                            {audio::AacAdts, 8u, 2048u},
                                            {audio::Mp3, 24u, 6912u},
                                            {audio::Pcm, 16u, 0u}}) {
    CAVEncoder encoder;
    SetFormat(encoder, {}, format);
    encoder.bitsPerSample = bits;
    ASSERT_TRUE(encoder.Create());
    ASSERT_EQ(encoder.AudioFrameBytes(), bytes);
    const std::vector<uint8_t> block(bytes ? bytes : 100);
    Packet out;
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(encoder.EncodeAudio(block.data(), uint32_t(block.size()), 0, &out));
    EXPECT_GT(out.length, 0u);
    EXPECT_EQ(out.data == block.data(), format == audio::Pcm);
  }
}

} // namespace
} // namespace orva
