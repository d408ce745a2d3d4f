/*
 * Drives the engine's video encoders and decoders with painted frames and judges the streams by
 * decoding them. A Recording opens an encoder, gives its frames their times and keeps the packets;
 * its tests then look at packet times and sizes, at the numbers read from the decoded pictures, or
 * at what libavcodec finds in the header. Encoders may hold frames back, so a drain must come
 * before packets are counted or played, and feeding may go on after it. Further tests cover raw
 * and layered streams, refused input, and what reaches the log.
 */
#include "companions/log.h"
#include "engine/api/frame_view.h"
#include "engine/engine.h"
#include "engine/libav.h"
#include "engine/libav_versions.h"
#include "tests/engine/codecs/open_component.h"
#include "tests/support/child_process.h"
#include "tests/support/media_file.h"
#include "tests/support/temporary_directory.h"

extern "C" {
#include <libavutil/mastering_display_metadata.h>
}

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <random>

namespace orva::test {
namespace {

constexpr uint32_t Width = 192, Height = 96;

struct Codec {
  const char *name, *fileName;
  AVCodecID id;
};
// Layered has an encoder of its own, but its stream is read as ordinary H.264.
constexpr Codec H264 = {"H.264", "stream.h264", AV_CODEC_ID_H264}, H265 = {"H.265", "stream.hevc", AV_CODEC_ID_HEVC},
                Mpeg2 = {"MPEG2", "stream.m2v", AV_CODEC_ID_MPEG2VIDEO}, Av1 = {"AV1", "stream.obu", AV_CODEC_ID_AV1},
                Layered = {"H.264 VC", "stream.h264", AV_CODEC_ID_H264};
void PrintTo(const Codec& codec, std::ostream* out) { *out << codec.name; }

// The settings from which the tests start and change what they are about: a constant 2 Mbit/s at
// 25 frames per second, level 4.1 and a key frame at least every 30 frames. No B-frames are asked
// for.
VideoEncoderSettings Usual(uint32_t colorSpace = color::Yv12) {
  return {.colorSpace = colorSpace,
          .width = Width,
          .height = Height,
          .frameRate = 25,
          .level = 41,
          .mode = rate::Constant,
          .bitRate = 2'000'000,
          .quality = 8000,
          .gop = 30,
          .profileCode = 1};
}

// The view points into `data` and copies nothing, so the bytes must outlive the call that it is
// passed to.
FrameView ViewOf(const uint8_t* data, uint32_t colorSpace, uint32_t width, uint32_t height) {
  return PackedFrame{colorSpace, width, height, const_cast<uint8_t*>(data)}.Planes();
}

// Frames get their numbers and times from one counter, whichever way they are fed, so a test can
// mix numbered frames with grain and still say which frame a packet belongs to. Play and Header
// drain the encoder first and thereby end what it has in hand.
class Recording {
 public:
  // The source may have another frame rate than the settings, and frames that come `atOnce`, with one time.
  Recording(const Codec& codec, const VideoEncoderSettings& settings, double frameRate = 0, size_t atOnce = 1)
      : encoder(std::string("Encoder (") + codec.name + ")", EncoderRecord{}),
        frameTicks(uint64_t(TicksPerSecond / (frameRate ? frameRate : settings.frameRate))),
        codec(codec),
        settings(settings),
        atOnce(atOnce) {
    EXPECT_TRUE(LUMSDK_SET_FORMAT_EX(encoder, settings));
  }

  void Feed(const FrameView& frame, bool makeKeyFrame = false) {
    Packet out;
    // The whole division comes first, so with 25 at once the frames 0 to 24 get time 0 and the
    // next 25 get the time of frame 25.
    EXPECT_TRUE(LUMSDK_CODEC_ENCODE_EX(encoder, frame, makeKeyFrame, fed / atOnce * atOnce * frameTicks, &out));
    ++fed;
    samples.Keep(out);
  }
  void FeedNumbered(int count, bool makeKeyFrame = false) {
    while (count--) {
      // The picture shows its own number, by which a decoded stream tells which frames it has and
      // in what order.
      const auto frame = NumberedFrame(settings.colorSpace, int(settings.width), int(settings.height), fed);
      Feed(ViewOf(frame.data(), settings.colorSpace, settings.width, settings.height), makeKeyFrame);
    }
  }
  // Feeds grain that no encoder can make small, and returns the bit rate of the second half.
  double FeedGrain(size_t count) {
    std::vector<uint8_t> frame(FrameBytes(color::Yv12, Width, Height), 128);
    for (size_t i = 0; i < count; ++i) {
      // Only the brightness is random, from 108 to 147. The color planes behind it stay at a
      // neutral 128.
      std::generate_n(frame.begin(), Width * Height, [&] { return uint8_t(108 + random() % 40); });
      Feed(ViewOf(frame.data(), color::Yv12, Width, Height));
    }
    // The first half is left out because the rate control needs time to settle. For 100 frames the
    // last 50 packets are counted, which stand for two seconds at 25 frames per second.
    return double(samples.Joined(samples.size() - count / 2).size()) * 8 * TicksPerSecond /
           double(count / 2 * frameTicks);
  }

  VideoTrack Play(size_t firstPacket = 0) {
    samples.Drain(encoder);
    const TemporaryDirectory directory;
    // Playing from a later packet works only if that one is a key frame.
    const MediaFile file = ReadMediaFile(directory.Write(codec.fileName, samples.Joined(firstPacket)));
    EXPECT_EQ(file.errors, std::vector<std::string>{});
    // An empty track makes the caller's comparison fail, where an access to a missing track would
    // crash.
    return file.video.empty() ? VideoTrack{} : file.video[0];
  }
  std::vector<int> KeyFrames() const {
    std::vector<int> numbers;
    for (const Sample& sample : samples)
      if (sample.isKey) numbers.push_back(int(sample.shown / frameTicks));
    return numbers;
  }
  // Returns what a decoder learns from the first packet.
  std::pair<CodecContextPointer, FramePointer> Header() {
    samples.Drain(encoder);
    CodecContextPointer context = Own(avcodec_alloc_context3(avcodec_find_decoder(codec.id)));
    FramePointer frame = Own(av_frame_alloc());
    const PacketPointer packet = Own(av_packet_alloc());
    // The packet borrows the bytes of the first sample, which stay in `samples` while the decoder
    // reads them.
    packet->data = samples.at(0).bytes.data(), packet->size = int(samples[0].bytes.size());
    avcodec_open2(context.get(), nullptr, nullptr);
    // The empty packet tells the decoder that nothing follows. Otherwise it could wait for further
    // frames before giving out the first one.
    avcodec_send_packet(context.get(), packet.get()), avcodec_send_packet(context.get(), nullptr);
    EXPECT_EQ(avcodec_receive_frame(context.get(), frame.get()), 0);
    return {std::move(context), std::move(frame)};
  }

  const OpenComponent encoder;
  const uint64_t frameTicks;
  Samples samples;

 private:
  const Codec codec;
  // This is a copy from the start. When a test changes the encoder's settings later, numbered
  // frames keep the first size and layout.
  const VideoEncoderSettings settings;
  const size_t atOnce;
  uint32_t fed = 0;
  // Has its default seed, so the grain is the same in each run.
  std::minstd_rand random;
};

class VideoCodec : public testing::TestWithParam<Codec> {};
INSTANTIATE_TEST_SUITE_P(, VideoCodec, testing::Values(H264, H265, Mpeg2, Av1));

// x265 writes past a buffer in narrow frames, and libaom aborts on the finest quantizer.
TEST_P(VideoCodec, SurvivesTinyFramesAndExtremeQuantizers) {
  const std::pair<uint32_t, uint32_t> sizes[] = {{16, 16}, {32, 64}, {48, 256}, {50, 18}};
  // Besides the finest steps there is a value far beyond the 51 of H.264, and a range whose lower
  // end lies above its upper one.
  const std::pair<uint32_t, uint32_t> quantizers[] = {{0, 1}, {1, 1}, {2, 2}, {99, 99}, {30, 3}};
  std::minstd_rand random;
  // The 20 rounds combine 4 sizes with 5 ranges of quantizers, each pair once. Round 7, for
  // example, has 50 x 18 and the range from 1 to 1.
  for (uint32_t round = 0; round < 20; ++round) {
    SCOPED_TRACE(round);
    VideoEncoderSettings settings = Usual();
    std::tie(settings.width, settings.height) = sizes[round % std::size(sizes)];
    std::tie(settings.qp[0], settings.qp[1]) = quantizers[round / std::size(sizes)];
    settings.mode = round % (rate::CappedQuality + 1);
    settings.bFrames = round % 3;
    settings.bitRate = round % 2 ? 20'000 : 2'000'000;
    Recording recording(GetParam(), settings);
    std::vector<uint8_t> frame(FrameBytes(color::Yv12, settings.width, settings.height));
    for (int count = 0; count < 12; ++count) {
      // One frame in four is all noise. The others change just 40 bytes of the frame before, so
      // very large and nearly empty frames alternate.
      std::generate_n(frame.begin(), count % 4 ? 40 : frame.size(), [&] { return uint8_t(random()); });
      recording.Feed(PlanesInMemory(color::Yv12, settings.width, settings.height, frame.data()));
    }
    recording.samples.Drain(recording.encoder);
    EXPECT_EQ(recording.samples.size(), 12u);
  }
}

TEST_P(VideoCodec, ReturnsEachFrameAtOnceInEveryModeAndLogsNothing) {
  testing::internal::CaptureStderr();
  for (uint32_t mode = rate::Quality; mode <= rate::CappedQuality; ++mode) {
    SCOPED_TRACE(mode);
    VideoEncoderSettings settings = Usual();
    settings.mode = mode;
    // The highest bit asks for several threads. Even then no frame may be kept back for the sake
    // of working on several at once.
    settings.profileCode = mode % 2 ? 0x80000001 : 3;
    Recording recording(GetParam(), settings);
    for (size_t fed = 1; fed <= 4; ++fed) {
      recording.FeedNumbered(1);
      ASSERT_EQ(recording.samples.size(), fed);
      EXPECT_EQ(recording.samples.back().shown, (fed - 1) * recording.frameTicks);
      // Without B-frames nothing is reordered, so both times are the same.
      EXPECT_EQ(recording.samples.back().decoded, recording.samples.back().shown);
    }
    const VideoTrack track = recording.Play();
    EXPECT_EQ(track.Numbers(), Counting(0, 4));
    EXPECT_TRUE(HasBars(track.last));
  }
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST_P(VideoCodec, KeyFramesComeByDistanceRequestAndRestartAndPlayByThemselves) {
  VideoEncoderSettings settings = Usual();
  settings.gop = 5;
  Recording recording(GetParam(), settings);
  recording.FeedNumbered(7);
  recording.FeedNumbered(1, true);
  recording.FeedNumbered(2);
  LUMSDK_STOP(recording.encoder), LUMSDK_RUN(recording.encoder);
  recording.FeedNumbered(1);
  EXPECT_TRUE(LUMSDK_SET_FORMAT_EX(
      recording.encoder, {.mode = settings.mode, .bitRate = settings.bitRate, .quality = settings.quality, .gop = 2}));
  recording.FeedNumbered(4);
  // Distance gives 0 and 5, the request 7, and the restart 10. The new distance of 2 then counts
  // from there and gives 12 and 14. Frame 11, the first after the change of settings, is no key
  // frame.
  EXPECT_EQ(recording.KeyFrames(), (std::vector{0, 5, 7, 10, 12, 14}));
  // Packet 7 belongs to the requested key frame. From there 8 frames are left, 7 to 14, and they
  // must decode without the earlier ones.
  EXPECT_EQ(recording.Play(7).Numbers(), Counting(7, 8));
}

TEST_P(VideoCodec, LosesNoHeldFrameToADrainOrAChangeOfMode) {
  VideoEncoderSettings settings = Usual();
  settings.bFrames = 3, settings.profileCode = 0x80000003;
  Recording recording(GetParam(), settings);
  recording.FeedNumbered(11);
  recording.samples.Drain(recording.encoder);
  EXPECT_EQ(recording.samples.size(), 11u);
  recording.FeedNumbered(10);
  // No drain comes before this change, so the encoder has to hand over the frames it holds by
  // itself. Frame 21 then begins anew with a key frame, unlike after a change within one mode.
  LUMSDK_SET_FORMAT_EX(recording.encoder, {.mode = rate::Quality, .quality = 8000, .gop = 30});
  recording.FeedNumbered(9);
  EXPECT_EQ(recording.Play().Numbers(), Counting(0, 30));
  EXPECT_EQ(recording.KeyFrames(), (std::vector{0, 11, 21}));
  const Samples& samples = recording.samples;
  // With B-frames the packets leave in the order of decoding, not of showing. In AV1 each packet
  // shows one frame, and frames needed early travel hidden inside it.
  EXPECT_EQ(std::ranges::is_sorted(samples, {}, &Sample::shown), GetParam().id == AV_CODEC_ID_AV1);
  for (size_t i = 1; i < samples.size(); ++i) {
    // Both rules together are strict at the start. If the packets show frames 0, 2 and 1, the
    // first must be decoded at 0 and the third no later than the time of frame 1, so the second
    // has to fit in between, less than one frame after the start.
    EXPECT_GT(samples[i].decoded, samples[i - 1].decoded) << i;
    EXPECT_LE(samples[i].decoded, samples[i].shown) << i;
  }
}

TEST_P(VideoCodec, FollowsItsBitRateAlsoAfterAChange) {
  VideoEncoderSettings settings = Usual();
  settings.bitRate = 1'000'000;
  Recording recording(GetParam(), settings);
  EXPECT_NEAR(recording.FeedGrain(100), 1'000'000, 300'000);
  // Only the rate changes in the running stream. The second measurement again skips its first 50
  // frames, and both allow a deviation of 30 percent.
  LUMSDK_SET_FORMAT_EX(recording.encoder, {.mode = rate::Constant, .bitRate = 400'000, .gop = 30});
  EXPECT_NEAR(recording.FeedGrain(100), 400'000, 120'000);
  EXPECT_EQ(recording.Play().frames.size(), 200u);
}

// Cameras give fewer frames in the dark.
TEST(VideoEncoder, KeepsKeyFramesAndBitRateAtAnyFrameRate) {
  // The settings keep saying 25 frames per second while the times tell another rate, and the
  // encoder has to go by the times. The last case brings the 25 frames of a second together with
  // one time.
  for (const auto& [codec, mode, bFrames] :
       {std::tuple{H264, rate::Constant, 0u}, {H264, rate::Average, 2u}, {Layered, rate::Constant, 0u}})
    for (const auto& [frameRate, atOnce] : {std::pair{10, 1}, {25, 1}, {50, 1}, {25, 25}}) {
      SCOPED_TRACE(testing::Message() << codec.name << " in mode " << mode << " at " << frameRate << ", " << atOnce);
      VideoEncoderSettings settings = Usual();
      // Without a distance for key frames the encoder is expected to set one every two seconds.
      settings.mode = mode, settings.bitRate = 500'000, settings.gop = 0, settings.bFrames = bFrames;
      settings.layers = 2;
      Recording recording(codec, settings, frameRate, size_t(atOnce));
      // Twelve seconds are fed and the last six measured. At 10 frames per second that makes 120
      // frames with key frames at 0, 20, 40, 60, 80 and 100.
      EXPECT_NEAR(recording.FeedGrain(size_t(12 * frameRate)), 500'000, 75'000);
      recording.samples.Drain(recording.encoder);
      const int distance = 2 * frameRate;
      EXPECT_EQ(recording.KeyFrames(),
                (std::vector{0, distance, 2 * distance, 3 * distance, 4 * distance, 5 * distance}));
    }
}

TEST_P(VideoCodec, SpendsMoreOnHigherQuality) {
  VideoEncoderSettings settings = Usual();
  settings.mode = rate::Quality, settings.quality = 3000;
  Recording recording(GetParam(), settings);
  // Six frames are enough here, since quality needs no time to settle the way a bit rate does. The
  // last three count.
  const double low = recording.FeedGrain(6);
  LUMSDK_SET_FORMAT_EX(recording.encoder, {.mode = rate::Quality, .quality = 10000, .gop = 30});
  EXPECT_GT(recording.FeedGrain(6), 2 * low);
}

TEST_P(VideoCodec, KeepsToTheRangeOfQuantizersInBothModesOfQuality) {
  for (const uint32_t mode : {rate::Quality, rate::Quantizer}) {
    const auto bitRate = [&](uint32_t lowestQuantizer) {
      VideoEncoderSettings settings = Usual();
      settings.mode = mode, settings.quality = 9000, settings.qp[0] = lowestQuantizer;
      return Recording(GetParam(), settings).FeedGrain(6);
    };
    // A quality of 9000 would choose finer steps than 31. If the lower limit is respected, the
    // stream must shrink by more than a fifth.
    EXPECT_LT(bitRate(31), 0.8 * bitRate(0)) << mode;
  }
}

// The first second also holds the first frame, for which every buffer is still empty.
TEST_P(VideoCodec, NoSecondTakesMuchMoreThanTheConstantBitRate) {
  constexpr size_t second = 25, seconds = 4;
  VideoEncoderSettings settings = Usual();
  settings.bitRate = 150'000;
  Recording recording(GetParam(), settings);
  recording.FeedGrain(seconds * second);
  for (size_t first = 0; first < seconds * second; first += second) {
    // Joined returns everything from a packet on, so the difference of two such lengths is one
    // second. For the last second the subtracted part is empty.
    const size_t bytes = recording.samples.Joined(first).size() - recording.samples.Joined(first + second).size();
    // The limit is 1.2 times the rate, and 1.6 times for the first second.
    EXPECT_LT(double(bytes) * 8, first ? 180'000 : 240'000) << first;
  }
}

TEST_P(VideoCodec, AKeyFrameBeginsEachSceneWithAndWithoutBFrames) {
  for (const uint32_t bFrames : {0, 2}) {
    VideoEncoderSettings settings = Usual();
    // The regular distance is too long to matter in 24 frames, so key frames after the first come
    // from scene changes alone.
    settings.sceneCut = 1, settings.bFrames = bFrames, settings.gop = 100;
    Recording recording(GetParam(), settings);
    recording.FeedNumbered(8);
    recording.FeedGrain(8);
    recording.FeedNumbered(8);
    recording.samples.Drain(recording.encoder);
    // Frames 0 to 7 are numbered pictures, 8 to 15 grain, and 16 to 23 numbered again. With
    // B-frames the key frame must still fall on the first frame of the scene and not on one beside
    // it.
    EXPECT_EQ(recording.KeyFrames(), (std::vector{0, 8, 16})) << bFrames;
  }
}

TEST_P(VideoCodec, KeepsTenBitsWhereItHasThem) {
  Recording recording(GetParam(), Usual(color::P010));
  recording.FeedNumbered(2);
  const VideoTrack track = recording.Play();
  // The other two get the same 10-bit input and have to reduce it to 8 bits.
  const bool hasTenBits = GetParam().id == AV_CODEC_ID_HEVC || GetParam().id == AV_CODEC_ID_AV1;
  EXPECT_EQ(track.pixelFormat, hasTenBits ? "yuv420p10le" : "yuv420p");
  EXPECT_TRUE(HasBars(track.last));
}

TEST_P(VideoCodec, DecoderGivesYv12OfTheSizeSetAndKeepsToItsCapacity) {
  Recording recording(GetParam(), Usual(color::P010));
  recording.FeedNumbered(4);
  const OpenComponent decoder(std::string("Decoder (") + GetParam().name + ")", DecoderRecord{});
  // Half the size of the stream is asked for, so the decoder also has to scale, and to turn 10
  // bits into 8.
  ASSERT_TRUE(LUMSDK_SET_FORMAT(decoder, color::H264, Width / 2, Height / 2, 24, 25.0));
  std::vector<uint8_t> out(FrameBytes(color::Yv12, Width / 2, Height / 2));
  // Starts at 1 so that the zero expected after useless input must have been written by the
  // decoder.
  uint32_t length = 1;
  const auto decode = [&](const std::vector<uint8_t>& sample, size_t capacity) {
    return LUMSDK_CODEC_DECODE_EX(decoder, sample.data(), uint32_t(sample.size()), out.data(), uint32_t(capacity),
                                  &length);
  };
  // Whether this call succeeds is left open. It must give no picture and must not spoil the real
  // packets that follow.
  decode(std::vector<uint8_t>(100, 0xA5), out.size());
  EXPECT_EQ(length, 0u);
  for (uint32_t number = 0; number < 3; ++number) {
    ASSERT_TRUE(decode(recording.samples[number].bytes, out.size()));
    ASSERT_EQ(length, out.size()) << number;
    const auto expected = NumberedFrame(color::Yv12, Width / 2, Height / 2, number);
    double difference = 0;
    for (size_t i = 0; i < out.size(); ++i) difference += std::abs(out[i] - expected[i]);
    // The average is compared, because coding and scaling change single pixels along edges much
    // more.
    EXPECT_LT(difference / double(out.size()), 2.5) << number;
  }
  // One byte less than the 96 * 48 * 3 / 2 = 6912 of a frame.
  EXPECT_FALSE(decode(recording.samples[3].bytes, out.size() - 1));
  EXPECT_EQ(length, 0u);
}

TEST(VideoEncoder, TakesFramesOfEveryLayoutAndSizeInOneStream) {
  for (const uint32_t declared : {color::Yv12, color::Nv12}) {
    Recording recording(H264, Usual(declared));
    uint32_t number = 0;
    for (const ColorSpaceLayout& layout : colorSpaceLayouts) {
      for (const uint32_t scale : {1, 2}) {
        const auto frame = NumberedFrame(layout.code, Width * scale, Height * scale, number++);
        recording.Feed(ViewOf(frame.data(), layout.code, Width * scale, Height * scale));
      }
    }
    const TemporaryDirectory directory;
    const auto judge = [](size_t, const DecodedFrame& view, const RgbFrame& pixels) {
      // Each layout was fed twice, at both scales, so frames 6 and 7 belong to the layout with
      // index 3. A number that couldn't be read may be negative and is raised to 0 to stay within
      // the table.
      const ColorSpaceLayout& layout = colorSpaceLayouts[std::max(view.number, 0) / 2];
      // Y800 has no color, so its bars must be missing.
      EXPECT_EQ(HasBars(pixels), layout.code != color::Y800) << layout.name;
    };
    const MediaFile file = ReadMediaFile(directory.Write(H264.fileName, recording.samples.Joined()), judge);
    EXPECT_EQ(file.video.at(0).Numbers(), Counting(0, int(number)));
  }
}

TEST(VideoEncoder, ReadsOnlyTheCropOrTheRowsItIsGiven) {
  constexpr Color inside = {200, 40, 40}, outside = {40, 40, 200};
  for (const uint32_t colorSpace : {color::Yv12, color::Yuy2, color::Bgr24}) {
    const auto frame = PaintFrame(colorSpace, 2 * Width, 2 * Height, [&](uint32_t x, uint32_t y) {
      // The rectangle matches the crop below exactly, so a crop that is shifted by some pixels
      // shows the outer color in a corner.
      return x >= 64 && x < 64 + Width && y >= 16 && y < 16 + Height ? inside : outside;
    });
    const auto wide =
        PaintFrame(colorSpace, 2 * Width, Height, [&](uint32_t x, int) { return x < Width ? inside : outside; });
    // The distance between rows is that of the double width. An encoder that took rows to be as
    // long as the picture would read the right half, which has the other color, as its next row.
    const uint32_t wideStride = 2 * Width * FindColorSpace(colorSpace)->bytesPerPixel;
    Recording recording(H264, Usual(colorSpace));
    recording.Feed(PartOf(ViewOf(frame.data(), colorSpace, 2 * Width, 2 * Height), {64, 16, Width, Height}));
    recording.Feed(PlanesInMemory(colorSpace, Width, Height, wide.data(), wideStride));
    const VideoTrack track = recording.Play();
    for (const RgbFrame& view : {track.first, track.last})
      EXPECT_TRUE(IsNear(view.At(0, 0), inside) && IsNear(view.At(Width - 1, Height - 1), inside)) << colorSpace;
  }
}

TEST(VideoEncoder, RefusesFramesAndSizesThatCannotBe) {
  Recording recording(H264, Usual());
  const std::vector<uint8_t> bytes(FrameBytes(color::Yv12, Width, Height));
  // In turn: no data, a compressed layout, no width, an odd width, and rows that are shorter than
  // the picture is wide.
  const FrameView frames[] = {
      ViewOf(nullptr, color::Yv12, Width, Height), ViewOf(bytes.data(), color::Mjpg, Width, Height),
      ViewOf(bytes.data(), color::Yv12, 0, Height), ViewOf(bytes.data(), color::Yv12, Width - 1, Height),
      PlanesInMemory(color::Yv12, Width, Height, bytes.data(), 8)};
  Packet out;
  for (const FrameView& frame : frames) EXPECT_FALSE(LUMSDK_CODEC_ENCODE_EX(recording.encoder, frame, 0, 0, &out));
  for (const uint32_t size : {1u, 40000u}) {
    EXPECT_FALSE(LUMSDK_SET_FORMAT_EX(recording.encoder, {.colorSpace = color::Yv12, .width = size, .height = size}));
    // The encoder worked before, and this frame fits its first format. After a refused format it
    // must not go on with the old one.
    EXPECT_FALSE(
        LUMSDK_CODEC_ENCODE_EX(recording.encoder, ViewOf(bytes.data(), color::Yv12, Width, Height), 0, 0, &out));
  }
}

TEST(VideoEncoder, ProfileAndLevelRiseToWhatTheStreamNeeds) {
  struct Case {
    uint32_t width, height, frameRate, profile, level, bFrames, interleaved;
    int expectedProfile, expectedLevel;
  };
  // B-frames and interlacing don't exist in the baseline profile, so both lift it to main. In the
  // last case 1920 x 1080 has 120 * 68 = 8160 macroblocks, which makes 489600 per second at 60
  // frames. Level 4.1 ends at 245760 and 4.2 at 522240.
  const Case cases[] = {{Width, Height, 25, 0, 41, 0, 0, FF_PROFILE_H264_CONSTRAINED_BASELINE, 41},
                        {Width, Height, 25, 0, 0, 2, 0, FF_PROFILE_H264_MAIN, 20},
                        {Width, Height, 25, 1, 41, 0, 0, FF_PROFILE_H264_MAIN, 41},
                        {Width, Height, 25, 0, 31, 0, 1, FF_PROFILE_H264_MAIN, 31},
                        {1920, 1080, 60, 2, 41, 0, 0, FF_PROFILE_H264_HIGH, 42}};
  for (const Case& c : cases) {
    VideoEncoderSettings settings = Usual();
    settings.width = c.width, settings.height = c.height, settings.frameRate = c.frameRate;
    settings.profile = c.profile, settings.level = c.level, settings.bFrames = c.bFrames;
    settings.interleaved = c.interleaved;
    Recording recording(H264, settings);
    recording.FeedNumbered(1);
    const auto [context, frame] = recording.Header();
    EXPECT_EQ(context->profile, c.expectedProfile);
    EXPECT_EQ(context->level, c.expectedLevel);
    EXPECT_EQ(libav::IsInterlaced(*frame), c.interleaved != 0);
  }
}

TEST(VideoEncoder, AFrameHasAsManySlicesAsTheHostAsksFor) {
  constexpr uint32_t oneThread = 1, severalThreads = 0x80000001, frames = 4;
  for (const auto& [slices, profileCode, bFrames] : {std::tuple{1u, severalThreads, 0u},
                                                     {3u, severalThreads, 0u},
                                                     {3u, severalThreads, 2u},
                                                     {3u, oneThread, 0u},
                                                     {12u, severalThreads, 0u}}) {
    VideoEncoderSettings settings = Usual();
    settings.height = 320, settings.slices = slices, settings.profileCode = profileCode, settings.bFrames = bFrames;
    Recording recording(H264, settings);
    recording.FeedNumbered(frames);
    recording.samples.Drain(recording.encoder);
    size_t found = 0;
    const std::string stream = recording.samples.Joined();
    // The text contains zeros, so its length must be given. A start code of four bytes ends with
    // these three and is found as well.
    for (size_t at = stream.find({"\0\0\1", 3}); at != stream.npos; at = stream.find({"\0\0\1", 3}, at + 3)) {
      // The lowest five bits are the type of the unit: 1 is a slice of an ordinary frame and 5 one
      // of a key frame. 0x65, for example, gives 5. Parameter sets and other units are not
      // counted.
      const int unit = stream[at + 3] & 0x1F;
      found += unit == 1 || unit == 5;
    }
    EXPECT_EQ(found, slices * frames) << slices << " with " << bFrames << " B-frames";
  }

  // AV1 has rows of tiles instead. When they differ in height, the header gives one height for each.
  constexpr uint32_t tiles = 4;
  VideoEncoderSettings settings = Usual();
  settings.height = 320, settings.slices = tiles;
  Recording recording(Av1, settings);
  recording.FeedNumbered(frames);
  const TemporaryDirectory directory;
  // The filter prints each field of the headers on a line and grep counts them: 4 rows of tiles in
  // 4 frames make 16.
  ChildProcess ffmpeg("ffmpeg -nostdin -i " + directory.Write(Av1.fileName, recording.samples.Joined()) +
                      " -c copy -bsf:v trace_headers -f null - 2>&1 | grep -c height_in_sbs_minus_1");
  ffmpeg.Wait();
  EXPECT_EQ(ffmpeg.Output(), std::to_string(tiles * frames) + "\n");
}

TEST(VideoEncoder, AHigherComplexityNeedsFewerBitsInMpeg2) {
  double rates[2];
  for (const uint32_t isHigh : {0, 1}) {
    VideoEncoderSettings settings = Usual();
    // The quantizer is fixed, so extra effort can't go into quality and has to show in the number
    // of bits.
    settings.mode = rate::Quantizer, settings.quality = 5000, settings.profileCode = isHigh ? 5 : 1;
    rates[isHigh] = Recording(Mpeg2, settings).FeedGrain(10);
  }
  EXPECT_LT(rates[1], 0.95 * rates[0]);
}

TEST(VideoEncoder, NamesTheColorsAndTheShapeOfTheFrame) {
  for (const auto& [colorSpace, isFromRgb, primaries] : {std::tuple{color::Yv12, false, AVCOL_PRI_UNSPECIFIED},
                                                         {color::Yv12, true, AVCOL_PRI_BT709},
                                                         {color::Bgra32, false, AVCOL_PRI_BT709}}) {
    VideoEncoderSettings settings = Usual();
    // A shape of 4:3 on 192 x 96 pixels, which are 2:1, gives pixels of (4/3) / 2 = 2/3. That is
    // the ratio expected below.
    settings.aspectX = 4, settings.aspectY = 3;
    Recording recording(H264, settings);
    const auto bytes = NumberedFrame(colorSpace, Width, Height, 0);
    FrameView view = ViewOf(bytes.data(), colorSpace, Width, Height);
    // The samples are already YUV, but the view says that they were made from RGB. The primaries
    // must then be named, as they are for frames that arrive as RGB.
    view.isFromRgb = isFromRgb;
    recording.Feed(view);
    const auto [context, frame] = recording.Header();
    EXPECT_EQ(frame->colorspace, AVCOL_SPC_SMPTE170M);
    EXPECT_EQ(frame->color_primaries, primaries);
    EXPECT_EQ(av_cmp_q(frame->sample_aspect_ratio, {2, 3}), 0);
  }
}

TEST(VideoEncoder, CarriesHighDynamicRangeIntoTheStream) {
  const uint16_t infoFrame[16] = {0x0187, 26,    2,     8500, 39850, 6550, 2300, 35400,
                                  14600,  15635, 16450, 1000, 50,    900,  400};
  uint32_t metadata[8];
  // The settings take the 16 short values as 8 words of 32 bits, two in each. `metadata` must live
  // as long as the recording may read it.
  std::memcpy(metadata, infoFrame, sizeof metadata);
  for (const Codec& codec : {H264, H265, Av1}) {
    SCOPED_TRACE(codec.name);
    VideoEncoderSettings settings = Usual(color::P010);
    settings.colorMetadata = metadata;
    Recording recording(codec, settings);
    recording.FeedNumbered(1);
    const auto [context, frame] = recording.Header();
    EXPECT_EQ(frame->color_trc, AVCOL_TRC_SMPTE2084);
    EXPECT_EQ(frame->colorspace, AVCOL_SPC_BT2020_NCL);
    if (codec.id != AV_CODEC_ID_HEVC) continue;
    const AVFrameSideData* display = av_frame_get_side_data(frame.get(), AV_FRAME_DATA_MASTERING_DISPLAY_METADATA);
    const AVFrameSideData* light = av_frame_get_side_data(frame.get(), AV_FRAME_DATA_CONTENT_LIGHT_LEVEL);
    ASSERT_TRUE(display && light);
    // The 1000 and the 900 are the ones from the table above and must arrive unchanged.
    EXPECT_EQ(av_q2d(reinterpret_cast<AVMasteringDisplayMetadata*>(display->data)->max_luminance), 1000);
    EXPECT_EQ(reinterpret_cast<AVContentLightMetadata*>(light->data)->MaxCLL, 900u);
  }
}

TEST(RawEncoder, HandsOnItsLayoutAndCopiesOnlyWhatIsNotInIt) {
  const auto source = NumberedFrame(color::Yv12, Width, Height, 5);
  for (const ColorSpaceLayout& layout : colorSpaceLayouts) {
    if (layout.code == color::Rgb24 || layout.code == color::Rgba32) continue;
    SCOPED_TRACE(layout.name);
    const OpenComponent encoder(std::string("Encoder (") + layout.name + ")", EncoderRecord{});
    ASSERT_TRUE(LUMSDK_SET_FORMAT_EX(encoder, Usual()));
    Packet out;
    ASSERT_TRUE(LUMSDK_CODEC_ENCODE_EX(encoder, ViewOf(source.data(), color::Yv12, Width, Height), 0, 77, &out));
    ASSERT_EQ(out.length, FrameBytes(layout.code, Width, Height));
    // A frame that already has the layout is not copied: the packet points into the caller's
    // memory and is valid only as long as that is.
    EXPECT_EQ(out.data == source.data(), layout.code == color::Yv12);
    Recording check(H264, Usual());
    check.Feed(ViewOf(out.data, layout.code, Width, Height));
    // The new recording would count this frame as 0, so the 5 can only have come through the
    // picture itself.
    EXPECT_EQ(check.Play().Numbers(), std::vector{5});
  }
}

TEST(LayeredVideo, IsWholeWithoutTheUpperLayers) {
  VideoEncoderSettings settings = Usual();
  settings.layers = 3;
  settings.gop = 10;
  Recording recording(Layered, settings);
  recording.FeedNumbered(15);
  recording.FeedNumbered(1, /*makeKeyFrame=*/true);
  recording.FeedNumbered(8);
  EXPECT_EQ(recording.KeyFrames(), (std::vector{0, 10, 15}));

  std::vector<uint32_t> layers;
  std::string lower;
  for (const Sample& sample : recording.samples) {
    // Each call writes into a new element at the end of `layers`.
    ASSERT_TRUE(LUMSDK_CODEC_GET_LAYER_ID(sample.bytes.data(), uint32_t(sample.bytes.size()), &layers.emplace_back()));
    if (layers.back() < 2) lower.append(sample.bytes.begin(), sample.bytes.end());
  }
  // The pattern 0, 2, 1, 2 begins again at every key frame, here at 10 and 15. It is cut short
  // before them, so two zeros meet at frames 14 and 15.
  EXPECT_EQ(layers, (std::vector<uint32_t>{0, 2, 1, 2, 0, 2, 1, 2, 0, 2, 0, 2, 1, 2, 0, 0, 2, 1, 2, 0, 2, 1, 2, 0}));

  // libavformat takes so many prefix units for another format unless it is told.
  const TemporaryDirectory directory;
  const auto play = [&](const std::string& stream) {
    // ffmpeg must neither repeat nor drop frames to even out their times, because the numbers are
    // compared one by one. Decoded frames go into a file that can be read without that hint about
    // the format.
    ChildProcess ffmpeg("ffmpeg -y -v error -f h264 -i " + directory.Write("stream", stream) +
                        " -fps_mode passthrough -c:v rawvideo " + directory.File("decoded.nut"));
    EXPECT_EQ(ffmpeg.Wait(), 0);
    EXPECT_EQ(ffmpeg.Output(), "");
    return ReadMediaFile(directory.File("decoded.nut")).video.at(0).Numbers();
  };
  EXPECT_EQ(play(recording.samples.Joined()), Counting(0, 24));
  // Without layer 2 every other frame is missing, but the count starts anew at the key frame 15,
  // so 14 and 15 are both there and odd numbers follow.
  EXPECT_EQ(play(lower), (std::vector{0, 2, 4, 6, 8, 10, 12, 14, 15, 17, 19, 21, 23}));
}

TEST(LayeredVideo, HoldsItsRateAndTellsItsShapeAndColor) {
  for (const double frameRate : {10, 25, 60}) {
    VideoEncoderSettings settings = Usual(color::Bgr24);
    settings.frameRate = frameRate;
    settings.layers = 5;
    settings.gop = 250;
    settings.bitRate = 400'000;
    settings.aspectX = 4, settings.aspectY = 3;
    Recording recording(Layered, settings);
    EXPECT_NEAR(recording.FeedGrain(240), 400'000, 100'000) << frameRate;
    // The size is left out for the change, and the frames that follow still have the old one.
    settings.width = 0;
    settings.bitRate = 800'000;
    EXPECT_TRUE(LUMSDK_SET_FORMAT_EX(recording.encoder, settings));
    // Measures only the last 120 frames, so the encoder has the first 120 after the change to
    // reach the new rate.
    EXPECT_NEAR(recording.FeedGrain(240), 800'000, 200'000) << frameRate;
  }
  Recording fromRgb(Layered, [] {
    VideoEncoderSettings settings = Usual(color::Bgr24);
    settings.layers = 2;
    settings.aspectX = 4, settings.aspectY = 3;
    return settings;
  }());
  fromRgb.FeedNumbered(2);
  const auto [context, frame] = fromRgb.Header();
  EXPECT_EQ(frame->colorspace, AVCOL_SPC_SMPTE170M);
  EXPECT_EQ(av_cmp_q(frame->sample_aspect_ratio, {2, 3}), 0);
}

TEST(LayeredVideo, TakesFramesThatNoEncoderCanMakeSmall) {
  VideoEncoderSettings settings = Usual();
  settings.width = 320, settings.height = 192;
  settings.mode = rate::Quality, settings.quality = 10000, settings.layers = 2;
  std::minstd_rand random;
  std::vector<uint8_t> noise(FrameBytes(color::Yv12, settings.width, settings.height));
  for (const uint32_t severalThreads : {0u, 0x80000000u}) {
    // Adds nothing in the first round and the bit for several threads in the second.
    settings.profileCode |= severalThreads;
    Recording recording(Layered, settings);
    for (int i = 0; i < 4; ++i) {
      // Here the color planes are noise too, at the highest quality the tests use. There is no
      // check of the result: Feed itself expects each call to succeed.
      std::ranges::generate(noise, [&] { return uint8_t(random()); });
      recording.Feed(ViewOf(noise.data(), color::Yv12, settings.width, settings.height));
    }
  }
}

TEST(Vocabulary, RefusesUnknownNamesAndCardsThatAreNotThere) {
  // The last one is a well-formed name, yet no such encoder can be created.
  for (const char* name : {"Encoder (H.266)", "Encoder (H.264", "Encoder ()", "Intel Encoder (H.264 3D)"})
    EXPECT_LT(OpenComponent(name, EncoderRecord{}), 0) << name;
  // A vendor's encoder works exactly where the machine says that it has one.
  for (const auto& [name, kind] :
       {std::pair{"Intel Encoder (H.264)", 0u}, {"Amd Vce Encoder (H.265)", 5u}, {"Nvidia NvEnc Encoder (H.264)", 2u}})
    EXPECT_EQ(LUMSDK_SET_FORMAT_EX(OpenComponent(name, EncoderRecord{}), Usual()),
              LUMSDK_CODEC_IS_HARDWARE_ACCELERATION_SUPPORT(0, kind));
}

TEST(EngineLog, GetsOneLineForARefusedNameAndTheErrorsOfLibav) {
  // The receiver has to be a lambda without captures, which can reach only static variables.
  static std::vector<std::string> lines;
  const CompanionLogReceiver before = companionLogReceiver.exchange([](const char* line) { lines.push_back(line); });
  testing::internal::CaptureStderr();
  OpenComponent("Intel Encoder (H.264 3D)", EncoderRecord{});
  EXPECT_EQ(lines.size(), 1u);
  LUMSDK_SET_FORMAT(OpenComponent("Encoder (MP2)", EncoderRecord{}), 2u, 16u, 96000u, 0u);
  // The messages must go to the receiver alone and not to the error output too.
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  // Put back before at() below, which throws if the second line is missing and would leave this
  // receiver in place.
  companionLogReceiver = before;
  EXPECT_TRUE(lines.at(1).starts_with("[LIBAV: mp2] ")) << lines[1];
}

TEST(EngineLog, LeavesOutWhatIsSaidAboutEveryFrame) {
  // Atomic, since an encoder may log from its own threads.
  static std::atomic<int> lines;
  const CompanionLogReceiver before = companionLogReceiver.exchange([](const char*) { ++lines; });
  VideoEncoderSettings settings = Usual();
  settings.bitRate = 20'000, settings.qp[1] = 2; // which contradict each other
  // The recording is closed at the end of this statement, so lines written on closing still reach
  // the counter.
  Recording(Mpeg2, settings).FeedGrain(100);
  companionLogReceiver = before;
  EXPECT_GT(lines, 0);
  // With 100 frames, a message about each one would go far beyond this.
  EXPECT_LE(lines, 30);
}

} // namespace
} // namespace orva::test
