#include "engine/source/demuxer.h"
#include "engine/extradata.h"
#include "engine/side_data.h"
#include "engine/source/decoders.h"
#include "tests/support/media_file.h"
#include "tests/support/numbered_clip.h"
#include "tests/support/temporary_directory.h"

#include <gtest/gtest.h>

namespace orva::source {
namespace {

using namespace test;

struct Case {
  const char* name;
  const char* options;
  std::optional<uint32_t> videoCode, audioCode;
};
void PrintTo(const Case& tried, std::ostream* out) { *out << tried.name; }

const Case cases[] = {
    {"h264.mp4", "-c:v libx264 -bf 2 -c:a aac", color::H264, audio::Aac},
    {"h264.flv", "-c:v libx264 -bf 2 -c:a mp3 -ar 44100", color::H264, audio::Mp3},
    {"h265.mkv", "-c:v libx265 -x265-params log-level=none:pools=none -pix_fmt yuv420p10le -c:a libopus", color::H265,
     audio::Opus},
    {"av1.mp4", "-c:v libaom-av1 -cpu-used 8 -usage realtime -c:a ac3", color::Av01, audio::Ac3},
    // The 33-bit counter wraps after one second.
    {"mpeg2.ts", "-c:v mpeg2video -q:v 3 -bf 2 -c:a aac -output_ts_offset 95441.3", color::Mpg2, audio::AacAdts},
    {"mpeg4.mov", "-c:v mpeg4 -q:v 3 -c:a pcm_s16be", std::nullopt, audio::Pcm},
};

class DemuxerTest : public testing::TestWithParam<Case> {
 protected:
  void SetUp() override {
    const NumberedClip clip = {std::string("-g 10 -sc_threshold 1000000000 ") + GetParam().options};
    ASSERT_EQ(demuxer.Open({.url = "file:" + clip.Write(directory.File(GetParam().name))}), 0);
    ASSERT_EQ(demuxer.Analyze(), 0);
    ASSERT_EQ(demuxer.Streams().size(), 2u);
  }

  TemporaryDirectory directory;
  Demuxer demuxer;
  SourcePacket packet;
};

// A packet that carries all that it needs decodes without the container's header, from any key frame on.
TEST_P(DemuxerTest, VideoPacketsDescribeThemselvesAndCarrySideData) {
  StreamInfo stream = demuxer.Streams()[0];
  ASSERT_EQ(stream.code, GetParam().videoCode);
  EXPECT_EQ(stream.FrameRate(), 25);
  if (stream.code) {
    const auto bare = CopyParameters(*stream.parameters);
    SetExtradata(*bare, {});
    stream.parameters = bare;
  }
  VideoDecoder decoder;
  ASSERT_TRUE(decoder.Open(stream, Vendor::Software, VideoDecoder::Threads::One));
  std::vector<int> numbers;
  int64_t lastTime = NoTime, lastDts = NoTime;
  const auto receive = [&] {
    while (decoder.Receive()) {
      numbers.push_back(ReadNumber(ReadFrame(color::Yv12, 128, 96, decoder.Yv12(128, 96))));
      EXPECT_TRUE(lastTime == NoTime || decoder.Time() - lastTime == TicksPerSecond / 25) << numbers.back();
      lastTime = decoder.Time();
    }
  };
  std::vector<uint8_t> sideData(300), carrier, found; // zeros, and every sequence that could pass for a start code
  sideData.insert(sideData.end(), {1, 0, 0, 3, 0, 0, 3, 3, 0x80, 0, 0});
  demuxer.SetWanted(1, false);
  for (int keyFrames = 0; demuxer.Read(packet) == 0;) {
    ASSERT_EQ(packet.Stream(), 0);
    EXPECT_GT(packet.Dts(), std::exchange(lastDts, packet.Dts()));
    EXPECT_LE(packet.Dts(), packet.Pts());
    if ((keyFrames += packet.IsKeyFrame()) < 2) continue;
    if (stream.code) {
      EXPECT_TRUE(ExtractSideData(*stream.code, packet.Data(), found).empty());
      ASSERT_TRUE(InsertSideData(*stream.code, packet.Data(), sideData, carrier));
      EXPECT_EQ(ExtractSideData(*stream.code, carrier, found).size(), carrier.size() - packet.Data().size());
      EXPECT_EQ(found, sideData);
      packet.SetData(carrier);
    }
    decoder.Send(packet);
    receive();
  }
  decoder.Drain();
  receive();
  ASSERT_GT(numbers.size(), 35u);
  EXPECT_EQ(numbers, Counting(50 - int(numbers.size()), int(numbers.size())));
}

TEST_P(DemuxerTest, AudioDecodesToTheAskedFormat) {
  EXPECT_EQ(demuxer.Streams()[1].code, GetParam().audioCode);
  EXPECT_EQ(demuxer.Streams()[1].pcm.channels, 2u);
  AudioDecoder decoder;
  ASSERT_TRUE(decoder.Open(demuxer.Streams()[1]));
  std::vector<int16_t> samples;
  demuxer.SetWanted(0, false);
  while (demuxer.Read(packet) == 0) {
    for (decoder.Send(packet); decoder.Receive();) {
      const std::span<uint8_t> pcm = decoder.Pcm({1, 16, 16000});
      const auto* first = reinterpret_cast<const int16_t*>(pcm.data());
      samples.insert(samples.end(), first, first + pcm.size() / 2);
    }
  }
  EXPECT_NEAR(double(samples.size()) / 16000, 2, 0.06);
  EXPECT_GT(AmplitudeAt(samples, 16000, NumberedClip::ToneHertz), 0.3);
}

INSTANTIATE_TEST_SUITE_P(Containers, DemuxerTest, testing::ValuesIn(cases));

} // namespace
} // namespace orva::source
