// This tests what a client's own parsers make of bytes that our servers never send.
#include "companions/bytes.h"
#include "companions/net/tcp.h"
#include "engine/network/source/av1_depacketizer.h"
#include "engine/network/source/pace.h"
#include "engine/network/source/rtp_medium.h"
#include "engine/network/source/rtp_receiver.h"
#include "engine/network/source/rtp_times.h"
#include "engine/network/source/rtsp_parameters.h"
#include "engine/network/source/rtsp_transport.h"
#include "engine/network/source/timeline.h"
#include "engine/transport_packet.h"
#include "tests/support/numbered_clip.h"
#include "tests/support/temporary_directory.h"

#include <cmath>

#include <gtest/gtest.h>

namespace orva::source {
namespace {

using test::NumberedClip, test::ReadFile, test::TemporaryDirectory;

using Data = std::vector<uint8_t>;

TEST(Av1Depacketizer, TakesEveryFormOfAggregationAndDropsWhatIsIncomplete) {
  const struct {
    std::vector<Data> payloads;
    Data unit; // what comes after the temporal delimiter
  } cases[] = {{{{0x20, 2, 0x08, 1, 0x30, 2, 3}}, {0x0A, 1, 1, 0x32, 2, 2, 3}}, // counted: the last has no length
               {{{0x50, 0x30, 1}, {0xD0, 2}, {0xA0, 1, 3, 0x30, 4}}, {0x32, 3, 1, 2, 3, 0x32, 1, 4}}, // fragments
               {{{0x10, 0x34, 0x20, 1}}, {0x36, 0x20, 1, 1}},           // has an extension header
               {{{0x20, 1, 0x10, 0x32, 1, 9}}, {0x32, 1, 9}},           // has a delimiter and a size field after all
               {{{0xA0, 1, 3, 0x30, 4}}, {0x32, 1, 4}},                 // the first fragment is lost
               {{{0x50, 0x30, 1}, {0x10, 0x30, 2}}, {0x32, 1, 2}},      // the last fragment is lost
               {{{0x00, 2, 0x30, 1, 0xFF, 0x7F, 0x30}}, {0x32, 1, 1}}}; // has a length beyond the end
  for (const auto& [payloads, unit] : cases) {
    Av1Depacketizer depacketizer;
    for (const Data& payload : payloads) depacketizer.Take(payload);
    const Data found = depacketizer.Finish();
    ASSERT_GE(found.size(), 2u);
    EXPECT_EQ(Data(found.begin() + 2, found.end()), unit);
  }
}

// The packets are named by their number; their payload is its last digit.
std::string ReceiveRtp(const std::vector<int>& numbers, Ticks reorderLimit, int64_t pause) {
  RtpReceiver receiver(90000, reorderLimit);
  std::string payloads;
  int64_t now = TicksPerSecond;
  const auto take = [&] {
    while (const std::optional<RtpPayload> next = receiver.Next(now))
      payloads += (next->followsLoss ? "-" : "") + std::string(next->data);
  };
  for (const int number : numbers) {
    const std::string digit = std::to_string(number % 10);
    now += pause;
    take();
    receiver.Take(
        BigEndian(0x8060, 2) + BigEndian(uint64_t(number), 2) + BigEndian(uint64_t(number), 4) + "abcd" + digit,
        "sender", now);
    take();
  }
  now += TicksPerSecond;
  take();
  return payloads;
}

TEST(RtpReceiver, BringsPacketsIntoTheirOrderAndTellsWhatIsMissing) {
  constexpr Ticks Limit = std::chrono::milliseconds(100), None{};
  constexpr int64_t Millisecond = TicksPerSecond / 1000;
  const struct {
    std::vector<int> numbers;
    Ticks reorderLimit;
    std::string payloads; // with a dash after each gap
    int64_t pause = Millisecond;
  } cases[] = {
      {{1, 2, 3}, Limit, "123"},
      {{65534, 65535, 65536, 65537}, Limit, "4567"}, // the number wraps
      {{1, 3, 2, 2, 4, 1}, Limit, "1234"},
      {{1, 3, 2, 4}, None, "1-34"},
      {{1, 3, 4}, Limit, "1-34"},
      {{1, 3, 2, 4}, Limit, "1-34", 200 * Millisecond},
      {{1, 2, 30003, 3}, Limit, "123"},                          // one that is not meant
      {{5001, 5002, 7, 8, 9}, Limit, "12-89"},                   // the sender has been restarted
      {{1, 2, 30003, 30004}, Limit, "12-34", 600 * Millisecond}, // an outage
  };
  for (const auto& [numbers, reorderLimit, payloads, pause] : cases)
    EXPECT_EQ(ReceiveRtp(numbers, reorderLimit, pause), payloads) << testing::PrintToString(numbers);
}

TEST(RtpReceiver, BelievesTheReportsOfTheSenderThatItHears) {
  RtpReceiver receiver(90000, Ticks());
  int64_t now = TicksPerSecond;
  uint64_t number = 0;
  const auto hear = [&](const char* source) {
    receiver.Take(BigEndian(0x8060, 2) + BigEndian(++number, 2) + BigEndian(0, 4) + source + "data", "camera", now);
  };
  const auto report = [&](const char* source, uint64_t second) {
    receiver.Take(BigEndian(0x80C80006, 4) + source + BigEndian(second << 32, 8) + std::string(12, '\0'), "camera",
                  now);
    return receiver.Report() ? receiver.Report()->wallClock / TicksPerSecond : 0;
  };
  hear("here");
  EXPECT_EQ(report("else", 1), 1) << "it has no other";
  EXPECT_EQ(report("here", 2), 2);
  EXPECT_EQ(report("next", 3), 2);
  now += TicksPerSecond;
  hear("next");
  EXPECT_EQ(receiver.Report()->wallClock / TicksPerSecond, 3) << "the first sender has been replaced";
}

// The format of the audio may be known long before the next frame comes. The client must not report a stream without
// video then.
TEST(RtpMedium, KnowsAllStreamsOfATransportStreamThatItHasJoinedBeforeTheProgramMap) {
  constexpr size_t DatagramBytes = 7 * TransportPacketBytes;
  const TemporaryDirectory directory;
  const std::vector<uint8_t> clip =
      ReadFile(NumberedClip{.options = "-c:v mpeg2video -c:a mp2"}.Write(directory.File("clip.ts")));
  const std::string_view stream = AsText(clip);
  const SdpSession session = ReadSdp("v=0\r\nm=video 5004 RTP/AVP 33\r\n");
  const auto count = [](const RtpMedium& medium, StreamKind kind) {
    return std::ranges::count(medium.Streams(), kind, &StreamInfo::kind);
  };
  for (size_t skipped = 0; skipped < 40; ++skipped) {
    const std::unique_ptr<RtpMedium> medium = RtpMedium::Open(session.media[0], Ticks());
    size_t sequence = 0, received = 0;
    for (size_t at = skipped * TransportPacketBytes; at < stream.size(); at += DatagramBytes) {
      medium->Take(BigEndian(0x8021, 2) + BigEndian(sequence++, 2) + BigEndian(0, 4) + BigEndian(1, 4) +
                       std::string(stream.substr(at, DatagramBytes)),
                   "", TicksPerSecond);
      for (SourcePacket packet; medium->Next(packet, TicksPerSecond); ++received)
        EXPECT_EQ(count(*medium, StreamKind::Video), count(*medium, StreamKind::Audio)) << skipped;
    }
    EXPECT_GT(received, 50u);
  }
}

// The first packet that comes may be from the middle of a frame.
TEST(RtpMedium, GivesOnlyFramesThatItHasFromTheirStartOn) {
  using namespace std::string_literals;
  const struct {
    std::string format, start, rest;
  } cases[] = {
      {"96\r\na=rtpmap:96 H264/90000", "\x65\x88\x84"s, "\x65\x42\x84"s}, // slices that begin with macroblock 0 and 1
      {"96\r\na=rtpmap:96 H265/90000", "\x26\x01\xAF\x09"s, "\x26\x01\x2F\x09"s},
      {"32", "\0\0\0\0\0\0\1\xB3\x08\x00\x60\x13"s, "\0\0\0\0\0\0\1\x05\x12\x34"s},
      {"96\r\na=rtpmap:96 MP4V-ES/90000", "\0\0\1\xB6\x10\x60"s, "\x10\x60\x22"s}};
  for (const auto& [format, start, rest] : cases) {
    SCOPED_TRACE(format);
    const SdpSession session = ReadSdp("v=0\r\nm=video 5004 RTP/AVP " + format + "\r\n");
    for (const bool isWhole : {true, false}) {
      const std::unique_ptr<RtpMedium> medium = RtpMedium::Open(session.media[0], Ticks());
      ASSERT_TRUE(medium);
      for (const uint64_t frame : {1, 2, 3})
        medium->Take(BigEndian(format == "32" ? 0x8020 : 0x8060, 2) + BigEndian(frame, 2) + BigEndian(3000 * frame, 4) +
                         BigEndian(1, 4) + (frame > 1 || isWhole ? start : rest),
                     "", TicksPerSecond);
      int frames = 0;
      for (SourcePacket packet; medium->Next(packet, TicksPerSecond);) ++frames;
      EXPECT_EQ(frames, isWhole ? 2 : 1); // the last one may go on
    }
  }
}

TEST(SdpReader, ADescriptionOfThousandsOfMediaCostsFewDescriptors) {
  std::string text = "v=0\r\n";
  for (int medium = 0; medium < 3000; ++medium)
    text += "m=audio 5004 RTP/AVP 0\r\na=control:" + std::to_string(medium) + "\r\n";
  const SdpSession session = ReadSdp(text);
  ASSERT_GE(session.media.size(), size_t(2 * NetworkOutputs)); // what the outputs can take
  EXPECT_LT(session.media.size(), 100u);
  EXPECT_EQ(session.media.back().control, std::to_string(session.media.size() - 1));
}

// The sender has been replaced, or thousands of its packets are lost. What comes first are often the parameter sets.
TEST(RtpMedium, TheFirstPacketBehindALongGapCounts) {
  const SdpSession session = ReadSdp("v=0\r\nm=video 5004 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n");
  const std::string sets = "\x67\x42\x80\x0A\xDA\x04\x26\x84", slice = "\x65\x88\x84";
  for (const uint64_t source : {1, 2}) {
    const std::unique_ptr<RtpMedium> medium = RtpMedium::Open(session.media[0], Ticks());
    int64_t now = TicksPerSecond;
    const auto take = [&](uint64_t number, uint64_t frame, const std::string& unit, uint64_t from) {
      medium->Take(BigEndian(unit == sets ? 0x8060 : 0x80E0, 2) + BigEndian(number, 2) + BigEndian(3000 * frame, 4) +
                       BigEndian(from, 4) + unit,
                   "camera", now);
    };
    for (const uint64_t frame : {1, 2, 3}) take(frame, frame, slice, 1);
    now += TicksPerSecond;
    take(20000, 40, sets, source);
    take(20001, 40, slice, source);
    take(20002, 41, slice, source);
    std::string last;
    for (SourcePacket packet; medium->Next(packet, now);)
      if (packet.Data().size() > last.size()) last = AsText(packet.Data());
    EXPECT_NE(last.find(sets), last.npos) << source;
  }
}

// Only the moment of joining shows how the media belong together, whatever order the frames have.
TEST(RtpMedium, CountsFromTheEarliestFrameBeforeTheFirstKeyFrame) {
  const SdpSession session = ReadSdp("v=0\r\nm=video 5004 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n");
  const std::unique_ptr<RtpMedium> medium = RtpMedium::Open(session.media[0], Ticks());
  uint64_t number = 0;
  for (const uint64_t frame : {5, 3, 4, 8, 1, 9})
    medium->Take(BigEndian(0x8060, 2) + BigEndian(number++, 2) + BigEndian(90000 * frame / 25, 4) + BigEndian(1, 4) +
                     (frame == 8 ? "\x65\x88\x84" : "\x41\xC0\x84"),
                 "", TicksPerSecond);
  std::vector<int64_t> times;
  for (SourcePacket packet; medium->Next(packet, TicksPerSecond);) times.push_back(packet.Pts() * 25 / TicksPerSecond);
  ASSERT_EQ(times.size(), 5u);
  EXPECT_EQ(times[3], 8 - 3);
  EXPECT_EQ(times[4], 1 - 3);
}

TEST(PropertyReply, IsRefusedUnlessItIsWholeAndFitsTheHostsBuffer) {
  const auto withBody = [](const std::string& length, const std::string& body) {
    return "RTSP/1.0 200 OK\r\nContent-Length: " + length + "\r\n\r\n" + body;
  };
  const std::pair<std::string, std::optional<std::string>> cases[] = {
      {withBody("5", "plain"), "plain"},
      {withBody(std::to_string(MostPropertyBytes), std::string(MostPropertyBytes, 'x')), std::nullopt},
      {withBody("18446744073709551615", std::string(1 << 20, 'x')), std::nullopt},
      {withBody("9", "short"), std::nullopt},
      {"\r\n\r\n", std::nullopt}};
  net::EventLoop loop("server");
  for (const auto& [reply, value] : cases) {
    std::unique_ptr<net::TcpListener> listener;
    std::unique_ptr<net::TcpConnection> connection;
    const auto answer = [&, &reply = reply](auto accepted) {
      (connection = std::move(accepted))->Send(reply);
      connection->Finish();
    };
    loop.Call([&] { listener = net::TcpListener::Open(loop, {"127.0.0.1", 0}, answer); });
    InputRequest request;
    request.url = "rtsp://127.0.0.1:" + std::to_string(listener->Port());
    request.isClosed = [] { return false; };
    EXPECT_EQ(GetRtspParameter(request, "name"), value) << reply.substr(0, 60);
    loop.Call([&] { listener.reset(), connection.reset(); });
  }
}

// A camera's reply to PLAY may be off, its first reports may be false, and its clocks drift. Audio and video must be in
// sync all the same, and the video must run evenly.
TEST(RtpTimes, FollowReportsOnceTheyAgree) {
  const struct {
    const char* name;
    double start, speed; // of the video's own clock
    bool hasReply;
    double falseUntil, togetherFrom;
  } cases[] = {{"a reply that is off", 0.5, 1, true, 0, 30},
               {"no reply", 5, 1, false, 0, 0},
               {"false first reports", 0, 1, true, 4, 0},
               {"clocks that drift", 0, 1.002, true, 0, 0}};
  constexpr double Begin = 1000, Period = 0.04, EncoderDelay = 0.4, Error = 1.2, ReportPeriod = 5;
  for (const auto& [name, start, speed, hasReply, falseUntil, togetherFrom] : cases) {
    RtpTimes times;
    double last = NAN;
    for (double moment = 0; moment < 60; moment += Period) {
      const auto correct = [&, isReply = hasReply](StreamKind kind, double time, double delay, double zero) {
        return TicksToSeconds(times.Correct({kind == StreamKind::Video, kind, SecondsToTicks(time),
                                             SecondsToTicks(Begin + moment + delay), SecondsToTicks(zero), isReply}));
      };
      const double reported = moment - std::fmod(moment, ReportPeriod);
      const double zero = reported - (reported * speed - start) + (moment < falseUntil ? Error : 0);
      const double audio = correct(StreamKind::Audio, moment, 0, 0);
      const double picture = correct(StreamKind::Video, moment * speed - start, EncoderDelay, zero);
      if (moment > 0) {
        ASSERT_NEAR(picture - last, Period, Period / 4) << name << " " << moment;
      }
      if (moment >= togetherFrom) {
        ASSERT_NEAR(picture, audio, Period) << name << " " << moment;
      }
      last = picture;
    }
  }
}

TEST(RtpTimes, OneTimeThatIsFarFromTheOthersMovesNothing) {
  constexpr double Begin = 1000, Period = 0.04, Slip = 7200, Restart = Slip + 5, End = Restart + 5;
  constexpr double OurSpeed = 1.0005; // the sender's clock is slow
  for (const StreamKind slipping : {StreamKind::Audio, StreamKind::Video}) {
    for (const double leap : {3., -3., 5000.}) {
      RtpTimes times;
      for (int frame = 0; frame * Period < End; ++frame) {
        const double moment = frame * Period, restarted = moment >= Restart ? leap : 0;
        for (const StreamKind kind : {StreamKind::Audio, StreamKind::Video}) {
          const bool hasSlipped = kind == slipping && std::abs(moment - Slip) < Period / 2;
          const double sent = moment + (hasSlipped ? leap : restarted);
          const double time = TicksToSeconds(times.Correct({kind == StreamKind::Video, kind, SecondsToTicks(sent),
                                                            SecondsToTicks(Begin + moment * OurSpeed), NoTime, true}));
          const bool isFirstOfRestart = restarted != 0 && moment < Restart + Period / 2;
          ASSERT_NEAR(time, isFirstOfRestart ? moment : moment + restarted, 0.001) << leap << " " << moment;
        }
      }
    }
  }
}

// The server begins with the last key frame, and a stall of the network holds some frames up.
TEST(RtpTimes, FollowACameraThatSendsAFrameEveryFewSeconds) {
  constexpr int Frames = 20, Live = 2, FirstHeldUp = 10, LastHeldUp = 12;
  for (const double period : {2., 5.}) {
    RtpTimes times;
    for (int frame = 0; frame < Frames; ++frame) {
      const bool isHeldUp = frame >= FirstHeldUp && frame <= LastHeldUp;
      const double sent = frame * period, arrival = isHeldUp ? LastHeldUp * period : std::max(sent, period);
      const double time = TicksToSeconds(
          times.Correct({0, StreamKind::Video, SecondsToTicks(sent), SecondsToTicks(1000 + arrival), NoTime, true}));
      if (frame < Live) continue;
      ASSERT_NEAR(time, sent, 0.001) << period << " " << frame;
    }
  }
}

// In a stream that is joined in the middle, only the sender reports synchronize audio and video. Those of a new sender
// may be wrong.
TEST(RtpTimes, BelieveTheFirstReportsOfASenderThatHasLongBeenRunning) {
  constexpr double Begin = 1000, Period = 0.04, FirstReport = 3, End = 11;
  const struct {
    double age, apart,
        reported; // the latter two: by how much the first packet of the video is ahead of that of the audio
  } cases[] = {{60, 0.2, 0.2}, {1, 0, 0.2}};
  for (const auto& [age, apart, reported] : cases) {
    RtpTimes times;
    double lag = 0;
    for (double moment = 0; moment < End; moment += Period) {
      const auto correct = [&, age = age](StreamKind kind, double time, double zero) {
        const bool isKnown = moment > FirstReport;
        return TicksToSeconds(
            times.Correct({kind == StreamKind::Video, kind, SecondsToTicks(time), SecondsToTicks(Begin + moment),
                           isKnown ? SecondsToTicks(zero) : NoTime, /*countsFromCommonZero=*/false, /*sender=*/0,
                           isKnown ? SecondsToTicks(age) : 0}));
      };
      const double audio = correct(StreamKind::Audio, moment, 0);
      lag = correct(StreamKind::Video, moment, -reported) + apart - audio;
    }
    EXPECT_NEAR(lag, 0, Period) << age;
  }
}

TEST(RtspTransport, HasTheSendersAddressUnlessThatIsOneBehindItsRouter) {
  const struct {
    const char *server, *source, *sender;
  } cases[] = {{"203.0.113.1", "203.0.113.2", "203.0.113.2"},
               {"203.0.113.1", "192.168.1.10", "203.0.113.1"},
               {"10.1.1.1", "192.168.1.10", "192.168.1.10"},
               {"10.1.1.1", "camera", "10.1.1.1"}};
  for (const auto& [server, source, sender] : cases) {
    RtpRoute route;
    route.sockets[0] = net::BlockingUdp::Open({"127.0.0.1", 0});
    ASSERT_TRUE(TakeTransport(route, std::string("RTP/AVP;server_port=6970-6971;source=") + source, server, ""));
    EXPECT_EQ(route.peers[0].Text(), std::string(sender) + ":6970");
    EXPECT_EQ(route.peers[1].Text(), std::string(sender) + ":6971");
  }
}

// The encoder of a new sender is slower, and both of its clocks begin anywhere. Its reports come at once, or only
// later.
TEST(RtpTimes, KeepAudioAndVideoTogetherAfterTheSenderHasBeenReplaced) {
  constexpr double Begin = 1000, Period = 0.04, Restart = 20, Pause = 2, Delay = 0.3;
  for (const double reportsFrom : {Restart, Restart + 5}) {
    RtpTimes times;
    for (double moment = 0; moment < 60; moment += Period) {
      const bool isSecond = moment > Restart;
      if (isSecond && moment < Restart + Pause) continue;
      const auto correct = [&](StreamKind kind, double zero, double delay) {
        const bool isKnown = !isSecond || moment > reportsFrom;
        return TicksToSeconds(times.Correct(
            {kind == StreamKind::Video, kind, SecondsToTicks(moment - zero), SecondsToTicks(Begin + moment + delay),
             isKnown ? SecondsToTicks(zero) : NoTime, /*countsFromCommonZero=*/false, isSecond}));
      };
      const double audio = correct(StreamKind::Audio, isSecond ? -7000 : 0, 0);
      const double picture = correct(StreamKind::Video, isSecond ? 9000 : 0, isSecond ? Delay : 0);
      if (moment < reportsFrom || moment > reportsFrom + 20) {
        ASSERT_NEAR(picture, audio, isSecond && moment < reportsFrom ? Delay + Period : Period) << moment;
      }
      ASSERT_NEAR(audio, moment, Delay + Period) << moment;
    }
  }
}

// The network or the process stalls. First come the packets that were on their way, then those that the sender has not
// dropped. If the sender has been restarted instead, nothing is missing.
TEST(ReceivedTimes, TellAGapBehindAStallFromARestart) {
  constexpr double Begin = 1000, Period = 0.04, Stall = 40, Waiting = 12;
  for (const double restartedAt : {0., 5000.}) {
    Timeline timeline;
    double last = 0;
    const auto place = [&](int stream, double sent, double arrival) {
      SourcePacket packet;
      packet.libav->stream_index = stream;
      packet.libav->pts = packet.libav->dts = SecondsToTicks(sent);
      timeline.Place(packet, SecondsToTicks(Begin + arrival), {});
      return TicksToSeconds(packet.Pts()) - Begin;
    };
    for (double sent = 0; sent < 100; sent += Period) {
      if (sent > 10 + Waiting && sent < 10 + Stall) continue;
      const double arrival = sent > 10 ? std::max(sent, 10 + Stall) : sent;
      const double stamp = sent + (sent > 30 ? restartedAt : 0);
      const double picture = place(0, stamp, arrival), audio = place(1, stamp, arrival);
      ASSERT_NEAR(picture, audio, 0.001) << sent;
      if (!restartedAt) {
        ASSERT_NEAR(picture, sent, 0.001);
      }
      ASSERT_GT(picture, last - Period / 2) << sent;
      ASSERT_LE(picture, arrival + 0.2) << sent;
      last = picture;
    }
  }
}

// RTP has PTS only. A pause between two frames must not become a pause between the DTS and the PTS of one, or a
// recording that starts there would start with the pause.
TEST(ReceivedTimes, DtsFollowTheVideoOverAPause) {
  constexpr int Group = 3, Depth = 1; // the last frame of three comes first
  for (const double period : {0.04, 0.4}) {
    Timeline timeline;
    int64_t last = NoTime;
    for (int number = 0; number < 300; ++number) {
      const int shown = number % Group == 1 ? number + Group - 1 : std::max(number - 1, 0);
      const double time = shown * period + (number > 150 ? 15 : 0);
      SourcePacket packet;
      packet.libav->pts = packet.libav->dts = SecondsToTicks(time);
      timeline.Place(packet, SecondsToTicks(1000 + time),
                     {.hasDts = false, .reorderDepth = Depth, .period = SecondsToTicks(0.04)});
      const int64_t decoded = packet.Dts(), presented = packet.Pts();
      ASSERT_NEAR(TicksToSeconds(presented) - 1000, time, 0.001) << number;
      ASSERT_LE(presented - decoded, SecondsToTicks(6 * period)) << number;
      ASSERT_TRUE(last == NoTime || decoded > last) << number;
      last = decoded;
    }
  }
}

// The sender's clock drifts. After a day, the viewer of a playlist must be as far behind it as at the start.
TEST(Pace, StaysAsFarBehindALiveSenderWhateverItsClock) {
  constexpr double Day = 24 * 3600, Segment = 6, Distance = 18, Step = 0.5;
  for (const double speed : {1.0002, 1.0, 0.9998}) {
    Pace pace;
    double now = 0;
    for (double time = 0; now < Day; time += Step) {
      const double sent = now * speed + Distance, ahead = sent - std::fmod(sent, Segment) - time;
      ASSERT_GT(ahead, 0) << speed << " " << now;
      ASSERT_NEAR(sent - time, Distance, 2) << speed << " " << now;
      InputPacket packet;
      packet.libav->dts = SecondsToTicks(time);
      packet.ahead = SecondsToTicks(ahead);
      now = std::max(now, TicksToSeconds(pace.DueOf(packet, SecondsToTicks(now))));
    }
  }
}

} // namespace
} // namespace orva::source
