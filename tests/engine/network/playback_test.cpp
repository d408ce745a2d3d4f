// In these tests ffmpeg and GStreamer play from every server.
#include "engine/engine.h"
#include "tests/engine/network/rig.h"

#include <list>

namespace orva::test {
namespace {

struct Case {
  std::string name;
  Kind kind;
  std::string url; // a portal's URL
  Program program;
  std::vector<std::string> players; // they play at the same time
  const char* password = nullptr;
};

const std::string Rtsp = "rtsp://127.0.0.1:PORT/0";
const std::string RtspTcp = "-rtsp_transport tcp -i " + Rtsp, RtspUdp = "-rtsp_transport udp -i " + Rtsp;
const std::string GstRtsp = "uridecodebin uri=" + Rtsp, GstRtspTcp = "uridecodebin uri=rtspt://127.0.0.1:PORT/0";
// By default GStreamer bends a live transport stream's times to the packets' arrival, which depends on the load.
const std::string GstLiveTs = " ! decodebin tsdemux0::ignore-pcr=true";
constexpr PcmFormat Telephone{1, 16, 8000};

// clang-format off
const Case cases[] = {
  {"Rtsp", Kind::Rtsp, "", {.fillerBytes = 3000}, {RtspTcp, RtspUdp, GstRtsp, GstRtspTcp}},
  {"RtspTunnel", Kind::Rtsp, "", {}, {"-rtsp_transport http -i rtsp://127.0.0.1:WEB/0", "uridecodebin uri=rtsph://127.0.0.1:WEB/0"}},
  {"RtspLogin", Kind::Rtsp, "", {.audio = {audio::AacAdts}, .isLowLatency = true},
   {"-i rtsp://ann:secret@127.0.0.1:PORT/0", "uridecodebin uri=rtsp://ann:secret@127.0.0.1:PORT/0"}, "secret"},
  {"RtspH265WithBFrames", Kind::Rtsp, "", {color::H265, {audio::Opus}, {2, 16, 48000}, 2, 3000}, {RtspTcp, GstRtspTcp}},
  {"RtspMpeg2", Kind::Rtsp, "", {color::Mpg2, {audio::Mp2}}, {RtspTcp, GstRtspTcp}},
  {"RtspManyTracks", Kind::Rtsp, "", {.audio = {audio::Mp3, audio::Ac3, audio::Pcm, audio::G711ALaw}}, {RtspTcp}},
  {"RtspAc3", Kind::Rtsp, "", {.audio = {audio::Ac3}}, {GstRtspTcp}},
  {"RtspTelephony", Kind::Rtsp, "", {color::H264, {audio::G711ULaw, audio::G711ALaw, audio::G722, audio::G726}, Telephone}, {RtspTcp}},
  {"RtspAudioOnly", Kind::Rtsp, "", {.video = 0}, {RtspTcp, RtspUdp}},
  {"RtspRawUdp", Kind::RtspRawUdp, "", {}, {RtspUdp, RtspTcp, GstRtsp}},
  {"Rtmp", Kind::Rtmp, "", {.audio = {audio::AacAdts}, .bFrames = 2, .fillerBytes = 70'000},
   {"-i rtmp://127.0.0.1:PORT/live/0", "rtmp2src location=rtmp://127.0.0.1:PORT/live/0 ! decodebin",
    "rtmpsrc location=rtmp://127.0.0.1:PORT/live/0 ! decodebin"}},
  {"RtmpLogin", Kind::Rtmp, "", {},
   {"-i rtmp://ann:secret@127.0.0.1:PORT/live/0", "rtmp2src location=rtmp://ann:secret@127.0.0.1:PORT/live/0 ! decodebin",
    "-i http://ann:secret@127.0.0.1:WEB/live/0.flv"}, "secret"},
  {"RtmpAudioOnly", Kind::Rtmp, "", {0, {audio::Mp3}, {2, 16, 44100}}, {"-i rtmp://127.0.0.1:PORT/live/0"}},
  {"HttpFlv", Kind::Rtmp, "", {}, {"-i http://127.0.0.1:WEB/live/0", "souphttpsrc location=http://127.0.0.1:WEB/live/0.flv ! decodebin"}},
  {"TsOverUdp", Kind::TsOverUdp, "udp://127.0.0.1:PORT", {.fillerBytes = 3000}, {"-i udp://127.0.0.1:PORT"}},
  {"TsOverUdpToGStreamer", Kind::TsOverUdp, "udp://127.0.0.1:PORT", {}, {"udpsrc address=127.0.0.1 port=PORT" + GstLiveTs}},
  {"TsOverRtp", Kind::TsOverRtp, "rtp://127.0.0.1:PORT", {color::Mpg2, {audio::Mp2}}, {"-i rtp://127.0.0.1:PORT"}},
  {"TsOverRtpToGStreamer", Kind::TsOverRtp, "rtp://127.0.0.1:PORT", {},
   {"udpsrc address=127.0.0.1 port=PORT caps=application/x-rtp,media=video,clock-rate=90000,encoding-name=MP2T ! rtpmp2tdepay" + GstLiveTs}},
  {"TsOverHttpToGStreamer", Kind::TsOverHttp, "http://127.0.0.1:PORT", {}, {"souphttpsrc location=http://127.0.0.1:PORT ! decodebin"}},
  {"TsOverPassiveTcpToGStreamer", Kind::TsOverTcpPassive, "tcp://127.0.0.1:PORT", {}, {"tcpserversrc host=127.0.0.1 port=PORT ! decodebin"}},
  {"TsOverTcp", Kind::TsOverTcp, "tcp://0.0.0.0:PORT", {color::H265, {audio::Ac3}, {2, 16, 48000}, 2},
   {"-i tcp://127.0.0.1:PORT", "tcpclientsrc host=127.0.0.1 port=PORT ! decodebin"}},
  {"TsOverHttp", Kind::TsOverHttp, "http://127.0.0.1:PORT", {.audio = {audio::AacAdts, audio::Mp3}},
   {"-i http://ann:secret@127.0.0.1:PORT/"}, "secret"},
  {"TsOverPassiveTcp", Kind::TsOverTcpPassive, "tcp://127.0.0.1:PORT", {}, {"-listen 1 -i tcp://127.0.0.1:PORT"}},
  {"Srt", Kind::SrtListener, "srt://0.0.0.0:PORT", {.fillerBytes = 3000},
   {"-i srt://127.0.0.1:PORT", "srtsrc uri=srt://127.0.0.1:PORT ! decodebin"}},
};
// clang-format on

class Playback : public testing::TestWithParam<Case> {};

TEST_P(Playback, ShowsEveryFrameWithItsAudio) {
  const Case& test = GetParam();
  const Sender sender(test.kind, test.program, test.url, {.srtLatencyMs = 2000});
  if (test.password) LUMSDK_NETWORK_SET_USER_ACCOUNT(sender, "ann", test.password);
  ASSERT_TRUE(LUMSDK_RUN(sender));
  const Feeder feeder(sender);
  std::list<Player> players;
  for (const std::string& input : test.players) players.emplace_back(sender.WithPorts(input), test.program);
  for (size_t index = 0; Player & player : players) {
    const MediaFile played = player.Finish();
    EXPECT_TRUE(ShowsProgram(played, test.program)) << test.players[index] << "\n" << player.Output();
    ++index;
  }
}

INSTANTIATE_TEST_SUITE_P(Senders, Playback, testing::ValuesIn(cases), [](const auto& row) { return row.param.name; });
[[maybe_unused]] void PrintTo(const Case& test, std::ostream* out) { *out << test.name; }

// A camera may fail for hours while its microphone works.
TEST(StillPicture, IsSeenAtOnceAndHeardWithTheSoundOfNow) {
  struct Stream {
    Stream(Kind kind, const std::string& url, const std::string& input)
        : sender(kind, {}, url, {.srtLatencyMs = 2000}), input(sender.WithPorts(input)) {
      EXPECT_TRUE(LUMSDK_RUN(sender));
      feeder.emplace(sender);
    }
    const Sender sender;
    const std::string input;
    std::optional<Feeder> feeder;
    std::optional<Player> player;
    int lastFrame = 0, joined = 0;
  };
  std::list<Stream> streams;
  streams.emplace_back(Kind::Rtsp, "", RtspTcp);
  streams.emplace_back(Kind::Rtsp, "", RtspUdp);
  streams.emplace_back(Kind::Rtmp, "", "-i rtmp://127.0.0.1:PORT/live/0");
  streams.emplace_back(Kind::Rtmp, "", "-i http://127.0.0.1:WEB/live/0.flv");
  streams.emplace_back(Kind::TsOverHttp, "http://127.0.0.1:PORT", "-i http://127.0.0.1:PORT");
  streams.emplace_back(Kind::SrtListener, "srt://0.0.0.0:PORT", "-i srt://127.0.0.1:PORT");
  constexpr int Rate = 30, Outage = 4 * Rate, Seconds = 6;
  for (Stream& stream : streams) {
    ASSERT_TRUE(WaitUntil([&] { return stream.feeder->frames > Rate / 2; }));
    stream.feeder->hasPicture = false;
    stream.lastFrame = stream.feeder->frames;
  }
  for (Stream& stream : streams) {
    ASSERT_TRUE(WaitUntil([&] { return stream.feeder->frames > stream.lastFrame + Outage; }));
    stream.joined = stream.feeder->frames;
    stream.player.emplace(stream.input, Program(), Seconds);
  }
  const auto returnsOnceWatched = [](Stream& stream) {
    if (stream.sender.VideoBitRate() > 0) stream.feeder->hasPicture = true;
    return stream.feeder->hasPicture.load();
  };
  EXPECT_TRUE(WaitUntil([&] { return std::ranges::count_if(streams, returnsOnceWatched) == std::ssize(streams); }));
  for (Stream& stream : streams) {
    SCOPED_TRACE(stream.input);
    const MediaFile played = stream.player->Finish();
    ASSERT_TRUE(played.video.size() == 1 && played.audio.size() == 1) << stream.player->Output();
    const std::vector<DecodedFrame>& frames = played.video[0].frames;
    const auto still =
        std::ranges::adjacent_find(frames, [](auto& a, auto& b) { return b.number > a.number + Outage; });
    ASSERT_NE(still, frames.end());
    EXPECT_NEAR(still->number, stream.lastFrame, 1);
    const double start = played.audio[0].startTime;
    EXPECT_NEAR(start, frames[0].time, 0.1);
    EXPECT_GT(frames.back().number - (frames.back().time - start) * Rate, stream.joined - 2 * Rate);
    for (const char* loss : {"corrupt", "missed", "dropping"})
      EXPECT_EQ(stream.player->Output().find(loss), std::string::npos) << stream.player->Output();
  }
}

} // namespace
} // namespace orva::test
