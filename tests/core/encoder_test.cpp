/*
 * Checks how encoder settings are stored and what an encoder made from them does.
 * CheckedEncoderSettings takes wanted settings through a setter, which returns 0 when it stores
 * them, and GetVideoSettings then supplies them to CAVEncoder::Create. Tests that encode start
 * from SetupOf, feed gray 64 x 64 frames one by one and note a character per frame or packet, so
 * that a whole run compares as one string. EncodersInUse counts across encoder objects, so a test
 * that reads it depends on other encoders being closed.
 */
#include "core/encoder.h"
#include "engine/api/codec.h"
#include "engine/api/frame_view.h"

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
    CheckedEncoderSettings settings;
    EncoderSettings wanted = KeepAllSettings();
    // The bit rate is the witness: had a refused call stored anything, 1 would replace the default
    // of 12582912, which is 12 x 1024 x 1024.
    wanted.bitRate = 1;
    wanted.*c.member = c.value;
    EXPECT_EQ(settings.SetVideoProperty(wanted), 5u) << c.value;
    EXPECT_EQ(settings.GetVideoSettings().bitRate, 12582912u);
  }
}

TEST(Encoder, KeepsWhatIsNotGivenAndLimitsTheRest) {
  CheckedEncoderSettings settings;
  EncoderSettings wanted = KeepAllSettings();
  wanted.quality = 20000;
  wanted.gop = 300;
  // Here values that are too large are cut to their limit and the call still succeeds: quality
  // 20000 becomes 10000 and gop 300 becomes 255. The level is not given, so it stays at 41.
  ASSERT_EQ(settings.SetVideoPropertyEx(wanted, 30), 0u);
  const EncoderSettings stored = settings.GetVideoSettings();
  EXPECT_EQ(stored.quality, 10000u);
  EXPECT_EQ(stored.gop, 255u);
  EXPECT_EQ(stored.level, 41u);
  EXPECT_EQ(stored.multiThread, 1u); // software encoders use all threads unless told otherwise
}

TEST(Encoder, BroadcastPresetFollowsTheFrameRate) {
  CheckedEncoderSettings settings;
  EncoderSettings wanted = KeepAllSettings();
  wanted.complexity = 7;
  // Twice 29.97 is 59.94, which rounds to the gop of 60. The complexity of 7 is not stored as it
  // is but comes back as 3.
  ASSERT_EQ(settings.SetVideoPropertyEx(wanted, 29.97), 0u);
  const EncoderSettings stored = settings.GetVideoSettings();
  EXPECT_EQ(stored.gop, 60u);
  EXPECT_EQ(stored.complexity, 3u);
  EXPECT_EQ(stored.level, 42u);
  EXPECT_EQ(stored.bFrames, 3u);
}

TEST(Encoder, HardwareSettersTakeTheAspectOnlyWholeAndPlainSettersClearTheGeometry) {
  CheckedEncoderSettings settings;
  EncoderSettings wanted = KeepAllSettings();
  wanted.type = uint32_t(EncoderType::Device);
  // Only one half of the aspect is given. The hardware setter drops it, so aspect[0] reads 0,
  // while the plain setter further down stores the 16.
  wanted.aspect[0] = 16;
  wanted.cropX = wanted.cropY = 2, wanted.cropWidth = wanted.cropHeight = 64, wanted.frameSkip = 3;
  ASSERT_EQ(settings.SetVideoHardwareEncoderPropertyEx(wanted), 0u);
  EXPECT_EQ(settings.GetVideoSettings().aspect[0], 0u);
  EXPECT_EQ(settings.GetVideoSettings().multiThread, 0u);
  CAVEncoder encoder;
  // This setup has settings but no frame format, so Create succeeds without video. The crop can be
  // read all the same: 2 + 64 = 66.
  ASSERT_TRUE(encoder.Create({.settings = settings.GetVideoSettings()}));
  EXPECT_FALSE(encoder.HasVideo());
  EXPECT_EQ(encoder.CropInForce().x + encoder.CropInForce().width, 66u);
  ASSERT_EQ(settings.SetVideoProperty(wanted), 0u);
  EXPECT_EQ(settings.GetVideoSettings().aspect[0], 16u);
  EXPECT_EQ(settings.GetVideoSettings().cropWidth + settings.GetVideoSettings().frameSkip, 0u);
}

EncoderSetup SetupOf(const EncoderSettings& settings, uint32_t audioFormat) {
  return {.format = {color::Yv12, 64, 64, 0, 30, 2, 16, 48000}, .settings = settings, .audio = {audioFormat}};
}

TEST(Encoder, PacingLeavesFramesOutButNoRequestForAKeyFrame) {
  struct Case {
    uint32_t frameSkip, targetFrameRate, missed; // The last is the number of frames that fail to come before each one.
    // K is a key frame, p another frame, and - one that is left out. The eighth frame asks for a key frame.
    std::string expected;
  };
  // With a skip of 2, frames 0, 3, 6 and 9 are kept. The request comes with frame 7, which is left
  // out, so it waits and makes frame 9 the key frame. From 30 to 25 frames a second one frame in
  // six goes, here frames 0 and 6, and the first one kept is the key frame.
  const Case cases[] = {
      {0, 0, 0, "KppppppKpppp"}, {2, 0, 0, "K--p--p--K--"}, {0, 25, 0, "-Kpppp-Kpppp"}, {0, 15, 1, "KppppppKpppp"}};
  const std::vector<uint8_t> gray(FrameBytes(color::Yv12, 64, 64), 128);
  for (const Case& c : cases) {
    CAVEncoder encoder;
    EncoderSetup setup = SetupOf({.frameSkip = c.frameSkip, .targetFrameRate = c.targetFrameRate}, audio::Pcm);
    setup.pacing = {.inputRate = 30, .outputRate = c.targetFrameRate};
    ASSERT_TRUE(encoder.Create(setup));
    std::string seen;
    for (uint64_t i = 0; i < c.expected.size(); ++i) {
      Packet out;
      // Missed frames are noted before the frame that follows them, so that pacing can count them.
      // One missed before each frame already halves 30 to 15, so the last case leaves out nothing
      // more.
      encoder.NoteMissedFrames(c.missed);
      ASSERT_TRUE(encoder.EncodeVideo(PlanesInMemory(color::Yv12, 64, 64, gray.data()), i, i == 7, &out));
      // EncodeVideo also returns true for a frame that is left out. Only the empty packet tells.
      seen += !out.length ? '-' : out.keyFrame ? 'K' : 'p';
    }
    EXPECT_EQ(seen, c.expected);
  }
}

TEST(Encoder, HasLayersUnlessThereAreBFramesOrFields) {
  const std::pair<EncoderSettings, std::string> cases[] = {{{.layers = 3}, "021202"},
                                                           {{.layers = 1}, "000000"},
                                                           {{.bFrames = 2, .layers = 3}, "000000"},
                                                           {{.interleave = 1, .layers = 3}, "000000"}};
  const std::vector<uint8_t> gray(FrameBytes(color::Yv12, 64, 64), 128);
  for (const auto& [settings, expected] : cases) {
    CAVEncoder encoder;
    ASSERT_TRUE(encoder.Create(SetupOf(settings, audio::Pcm)));
    std::string seen;
    Packet out;
    const auto look = [&] {
      uint32_t layer = 9;
      // A frame may give no packet at once, so empty ones are passed over. The layer starts at 9,
      // which no expected string contains, so a call that succeeds without writing it would show.
      if (out.length && LUMSDK_CODEC_GET_LAYER_ID(out.data, out.length, &layer)) seen += char('0' + layer);
    };
    for (uint64_t time = 0; time < expected.size(); ++time) {
      ASSERT_TRUE(encoder.EncodeVideo(PlanesInMemory(color::Yv12, 64, 64, gray.data()), time, false, &out));
      look();
    }
    while (encoder.DrainVideo(&out)) look();
    // Packets that the encoder held back are added by the drain above, so there is one digit for
    // each of the six frames even with B frames.
    EXPECT_EQ(seen, expected);
  }
}

TEST(Encoder, CountsAsInUseFromCreateToDestroyWhateverItsTypeBecomes) {
  const uint32_t before = EncodersInUse(EncoderType::Software, 0);
  CAVEncoder encoder;
  CheckedEncoderSettings settings;
  ASSERT_TRUE(encoder.Create(SetupOf(settings.GetVideoSettings(), audio::Aac)));
  EXPECT_EQ(EncodersInUse(EncoderType::Software, 0), before + 1);
  // The settings object turns to another type while the encoder is open. Destroy must still lower
  // the count that Create raised, or Software would stay one too high.
  ASSERT_EQ(settings.SetVideoProperty({.type = uint32_t(EncoderType::Intel)}), 0u);
  encoder.Destroy(false);
  EXPECT_EQ(EncodersInUse(EncoderType::Software, 0), before);
  EXPECT_EQ(EncodersInUse(EncoderType::Intel, 0), 0u);
}

TEST(Encoder, AFailedCreateLeavesNothingOpen) {
  // The last fault concerns the sound alone, so it shows that video does not stay open when audio
  // fails.
  const std::function<void(EncoderSetup&)> faults[] = {
      [](EncoderSetup& s) { s.settings = {.type = uint32_t(EncoderType::NvidiaCuda), .format = video::H265}; },
      [](EncoderSetup& s) { s.settings.format = video::Raw, s.format.colorSpace = color::Uyvy; },
      [](EncoderSetup& s) { s.format.width = 1; }, [](EncoderSetup& s) { s.format.sampleRate = 47000; }};
  for (const auto& fault : faults) {
    CAVEncoder encoder;
    EncoderSetup setup = SetupOf({}, audio::Aac);
    fault(setup);
    EXPECT_FALSE(encoder.Create(setup));
    EXPECT_FALSE(encoder.HasVideo() || encoder.HasAudio());
    EXPECT_EQ(EncodersInUse(EncoderType::Software, 0), 0u);
  }
}

TEST(Encoder, AnAudioBlockIsOneFrameOfTheCodecAtAnySampleWidth) {
  // The bytes are samples x 2 channels x bytes per sample: 1024 x 2 x 2 = 4096 for AAC, 1024 x 2 x
  // 1 = 2048 at 8 bits, and 1152 x 2 x 3 = 6912 for MP3 at 24 bits. PCM has no frame, so it
  // reports 0 and takes a block of any size, here 100 bytes.
  for (const auto& [format, bits, bytes] : {std::tuple{audio::Aac, 16u, 4096u},
                                            {audio::AacAdts, 8u, 2048u},
                                            {audio::Mp3, 24u, 6912u},
                                            {audio::Pcm, 16u, 0u}}) {
    CAVEncoder encoder;
    EncoderSetup setup = SetupOf({}, format);
    setup.format.bitsPerSample = bits;
    ASSERT_TRUE(encoder.Create(setup));
    ASSERT_EQ(encoder.AudioFrameBytes(), bytes);
    const std::vector<uint8_t> block(bytes ? bytes : 100);
    Packet out;
    // A codec may hold back its first blocks, so four are fed and only the last packet has to
    // contain data.
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(encoder.EncodeAudio(block.data(), uint32_t(block.size()), 0, &out));
    EXPECT_GT(out.length, 0u);
    // PCM is handed through without a copy: the packet points into the caller's block and is good
    // only as long as that block is.
    EXPECT_EQ(out.data == block.data(), format == audio::Pcm);
  }
}

} // namespace
} // namespace orva
