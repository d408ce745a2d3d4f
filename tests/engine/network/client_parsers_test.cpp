// This tests what a client's own parsers make of bytes that our servers never send.
#include "companions/bytes.h"
#include "companions/net/tcp.h"
#include "engine/network/rtmp/rtmp.h"
#include "engine/network/source/av1_depacketizer.h"
#include "engine/network/source/hls/packet_buffer.h"
#include "engine/network/source/pace.h"
#include "engine/network/source/rtp_medium.h"
#include "engine/network/source/rtp_receiver.h"
#include "engine/network/source/rtsp_parameters.h"
#include "engine/network/source/rtsp_transport.h"
#include "engine/network/source/selection.h"
#include "engine/network/source/timeline.h"
#include "engine/transport_packet.h"
#include "tests/support/numbered_clip.h"
#include "tests/support/temporary_directory.h"

#include <cmath>
#include <future>

#include <gtest/gtest.h>

namespace orva::source {
namespace {

using test::NumberedClip, test::ReadFile, test::TemporaryDirectory;

using Data = std::vector<uint8_t>;

// Gives the packet equal PTS and DTS and no data, which is enough where only times and streams
// matter.
SourcePacket PacketAt(double seconds, int stream = 0) {
  SourcePacket packet;
  packet.libav->stream_index = stream;
  packet.libav->pts = packet.libav->dts = SecondsToTicks(seconds);
  return packet;
}

TEST(Av1Depacketizer, TakesEveryFormOfAggregationAndDropsWhatIsIncomplete) {
  // In the first case the header 0x20 announces two units. The first has a length of 2 and is 0x08
  // 1; the second runs to the end and is 0x30 2 3. On the way out each gets the size flag 0x02 and
  // a length: 0x0A 1 1 and 0x32 2 2 3. In the second case the pieces 0x30 1, 2 and 3 from three
  // payloads become one unit with the length 3.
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
    // The first two bytes are the temporal delimiter, which the cases leave out. Without this
    // check the iterator below could pass the end.
    ASSERT_GE(found.size(), 2u);
    EXPECT_EQ(Data(found.begin() + 2, found.end()), unit);
  }
}

// The packets are named by their number; their payload is its last digit.
std::string ReceiveRtp(const std::vector<int>& numbers, Ticks reorderLimit, int64_t pause) {
  network::PeerTimes times;
  RtpReceiver receiver({.reorderLimit = reorderLimit}, times);
  std::string payloads;
  int64_t now = TicksPerSecond;
  const auto take = [&] {
    // Takes out all that is ready at this time. A dash marks a payload that follows a loss.
    while (const std::optional<RtpPayload> next = receiver.Next(now))
      payloads += (next->followsLoss ? "-" : "") + std::string(next->data);
  };
  for (const int number : numbers) {
    const std::string digit = std::to_string(number % 10);
    // Time passes before the next packet arrives, and the receiver is asked in between. A packet
    // that waits for a missing one can thus run into its limit first.
    now += pause;
    take();
    // The header is built by hand: version 2 and payload type 96, the number in 16 bits, a time
    // and the four letters as the source. The number 65536 is sent as 0.
    receiver.Take(
        BigEndian(0x8060, 2) + BigEndian(uint64_t(number), 2) + BigEndian(uint64_t(number), 4) + "abcd" + digit,
        "sender", now);
    take();
  }
  // A second is longer than the limits in use here, so whatever still waits for a missing packet
  // comes out now.
  now += TicksPerSecond;
  take();
  return payloads;
}

TEST(RtpReceiver, BringsPacketsIntoTheirOrderAndTellsWhatIsMissing) {
  constexpr Ticks Limit = std::chrono::milliseconds(100), None{};
  constexpr int64_t Millisecond = TicksPerSecond / 1000;
  // With a limit, packet 3 waits for 2, and a second 2 or a late 1 is dropped. Without one, or if
  // 2 takes 200 ms, 3 goes out behind a gap and 2 is too late. A single jump to 30003 is ignored.
  // After 5002, packet 7 is lost as well, and 8 confirms that the numbers have begun anew. After
  // pauses of 600 ms the jump is believed at once.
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

// A camera that numbers its packets from 1 on is restarted before there are many.
TEST(RtpReceiver, ANewSenderMayUseTheNumbersOfTheOneBefore) {
  network::PeerTimes times;
  RtpReceiver receiver({}, times);
  int64_t now = TicksPerSecond;
  // The second sender starts again at number 1 after the first has reached 59. Its number looks
  // old, and only the source and the time stamp tell that it is new.
  for (const uint64_t source : {1, 2}) {
    now += TicksPerSecond;
    for (uint64_t number = 1; number < 60; ++number) {
      // The steps match: 3600 units of a 90 kHz clock are 1/25 of a second.
      now += TicksPerSecond / 25;
      receiver.Take(BigEndian(0x8060, 2) + BigEndian(number, 2) + BigEndian(source * 1'000'000'000 + number * 3600, 4) +
                        BigEndian(source, 4) + "frame",
                    "camera", now);
      const std::optional<RtpPayload> next = receiver.Next(now);
      // Each packet must come out as soon as it is in, including the first of the new sender.
      ASSERT_TRUE(next);
      // The stamps of the two senders lie far apart, yet the resulting time has to stay within 0.1
      // s of the arrival.
      EXPECT_NEAR(TicksToSeconds(receiver.Stamp(next->steadyStamp, next->arrival) - now), 0, 0.1) << number;
    }
  }
}

// The format of the audio may be known long before the next frame comes. The client must not report a stream without
// video then.
TEST(RtpMedium, KnowsAllStreamsOfATransportStreamThatItHasJoinedBeforeTheProgramMap) {
  // Seven packets of 188 bytes are 1316 bytes, the usual load of a datagram that fits an Ethernet
  // frame.
  constexpr size_t DatagramBytes = 7 * TransportPacketBytes;
  const TemporaryDirectory directory;
  const std::vector<uint8_t> clip =
      ReadFile(NumberedClip{.options = "-c:v mpeg2video -c:a mp2"}.Write(directory.File("clip.ts")));
  const std::string_view stream = AsText(clip);
  const SdpSession session = ReadSdp("v=0\r\nm=video 5004 RTP/AVP 33\r\n");
  network::PeerTimes times;
  const auto count = [](const RtpMedium& medium, StreamKind kind) {
    return std::ranges::count(medium.Streams(), kind, &StreamInfo::kind);
  };
  // Each round joins one transport packet later, so that the start falls at different distances
  // from the next program map.
  for (size_t skipped = 0; skipped < 40; ++skipped) {
    const std::unique_ptr<RtpMedium> medium = RtpMedium::Open(session.media[0], Ticks(), times);
    size_t sequence = 0, received = 0;
    for (size_t at = skipped * TransportPacketBytes; at < stream.size(); at += DatagramBytes) {
      medium->Take(BigEndian(0x8021, 2) + BigEndian(sequence++, 2) + BigEndian(0, 4) + BigEndian(1, 4) +
                       std::string(stream.substr(at, DatagramBytes)),
                   "", TicksPerSecond);
      // The streams are counted whenever a packet comes out. Video without audio or audio without
      // video at that moment means that packets were released before both were known.
      for (SourcePacket packet; medium->Next(packet, TicksPerSecond); ++received)
        EXPECT_EQ(count(*medium, StreamKind::Video), count(*medium, StreamKind::Audio)) << skipped;
    }
    // Without this, a medium that gives no packets would pass, because the comparison above would
    // not run.
    EXPECT_GT(received, 50u);
  }
}

// The first packet that comes may be from the middle of a frame.
TEST(RtpMedium, GivesOnlyFramesThatItHasFromTheirStartOn) {
  using namespace std::string_literals;
  // `start` opens a picture and `rest` continues one. For H.265 the difference is the top bit of
  // the third byte, which is set in 0xAF and clear in 0x2F. MPEG-2 has four bytes in front and
  // then a sequence header or a slice. The MPEG-4 case has a start code or none. The suffix `s`
  // keeps the zero bytes, at which a plain C string would end.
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
      network::PeerTimes times;
      const std::unique_ptr<RtpMedium> medium = RtpMedium::Open(session.media[0], Ticks(), times);
      ASSERT_TRUE(medium);
      // The marker bit is not set, so the end of a frame shows only when a packet with another
      // time stamp comes.
      for (const uint64_t frame : {1, 2, 3})
        medium->Take(BigEndian(format == "32" ? 0x8020 : 0x8060, 2) + BigEndian(frame, 2) + BigEndian(3000 * frame, 4) +
                         BigEndian(1, 4) + (frame > 1 || isWhole ? start : rest),
                     "", TicksPerSecond);
      int frames = 0;
      for (SourcePacket packet; medium->Next(packet, 2 * TicksPerSecond);) ++frames;
      // Three frames are sent and the third stays open. If the first lacks its start, it is
      // dropped and only the second is left.
      EXPECT_EQ(frames, isWhole ? 2 : 1); // the last one may go on
    }
  }
}

// Two pictures may share a time, like the slices and the fields of one. Every packet may be marked as the last of its
// picture, or none.
TEST(RtpMedium, TellsWhereAPictureEnds) {
  const std::string start = {0, 0, 0, 1}, set = "\x67\x4D\x01\x1E\xF4\x10\xC9", ofPicture = "\x68\xCE\x38\x80";
  // Behind the type byte comes the number of the first macroblock as an Exp-Golomb code. 0x88 and
  // 0x9A begin with the bit 1, which means 0 and so a new picture. 0x46 begins with 010, which
  // means 1, so that slice continues the picture.
  const std::string first = "\x65\x88\x84", next = "\x41\x9A\x21", rest = "\x41\x46\x21";
  const std::string top = "\x65\x88\x85\x11", bottom = "\x65\x88\x87\x11", nextTop = "\x65\x88\x8D\x11";
  const struct {
    const char* name;
    // Units in the same inner list share a time stamp. In the second case {next, next} must become
    // two pictures, as both slices begin at macroblock 0, while {next, rest, rest} under "slices"
    // is one picture of three.
    std::vector<std::vector<std::string>> units; // by their times
    std::vector<int> slices;                     // of each picture
  } cases[] = {
      {"plain", {{first}, {next}, {next}}, {1, 1, 1}},
      {"pictures share a time", {{first}, {next, next}, {next}, {next, set, ofPicture, first}}, {1, 1, 1, 1, 1, 1}},
      {"slices", {{first, rest}, {next, rest, rest}, {next, rest}}, {2, 3, 2}},
      {"parameter sets before each slice", {{set, ofPicture, first, set, ofPicture, rest}, {next, rest}}, {2, 2}},
      {"fields", {{set, ofPicture, top, bottom}, {top, bottom}, {top, bottom, nextTop, bottom}}, {2, 2, 2, 1, 1}},
      {"parameter sets with a time of their own", {{first}, {next}, {set, ofPicture}, {first}, {next}}, {1, 1, 1, 1}},
      {"parameter sets with the time before", {{first}, {next, set, ofPicture}, {first}, {next}}, {1, 1, 1, 1}},
      {"start codes",
       {{start + set, start + ofPicture, start + first, start}, {start + next}, {start + next}},
       {1, 1, 1}},
  };
  const SdpSession session = ReadSdp("v=0\r\nm=video 5004 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n");
  for (const auto& [name, units, slices] : cases) {
    // With 0x80 every packet claims to end its picture, with 0 none does. The result must be the
    // same, so the marker cannot be what decides.
    for (const uint64_t marker : {0x80, 0}) {
      network::PeerTimes times;
      const std::unique_ptr<RtpMedium> medium = RtpMedium::Open(session.media[0], Ticks(), times);
      uint64_t number = 0;
      const auto take = [&](uint64_t frame, const std::string& unit) {
        medium->Take(BigEndian(0x80, 1) + BigEndian(marker | 96, 1) + BigEndian(number++, 2) +
                         BigEndian(3000 * frame, 4) + BigEndian(1, 4) + unit,
                     "", TicksPerSecond);
      };
      for (size_t frame = 0; frame < units.size(); ++frame)
        for (const std::string& unit : units[frame]) take(frame, unit);
      // A picture stays open until something follows it, so one more is sent after the last time
      // of the case.
      take(units.size(), next); // ends the one before
      std::vector<int> found;
      // Stops at the expected number of pictures, so that the extra one is not counted should it
      // come out.
      for (SourcePacket packet; medium->Next(packet, 2 * TicksPerSecond) && found.size() < slices.size();) {
        found.push_back(0);
        Bytes data = packet.Data();
        // `NextUnit` cuts one unit off `data` at a time until nothing is left. The low five bits
        // are the type in H.264: 0x65 gives 5, a slice, and counts; the parameter sets 0x67 and
        // 0x68 give 7 and 8 and do not.
        for (Bytes unit = NextUnit(data); !unit.empty(); unit = NextUnit(data)) found.back() += (unit[0] & 31) < 6;
      }
      EXPECT_EQ(found, slices) << name << " " << marker;
    }
  }
}

TEST(RtpMedium, TakesUnitsWithStartCodes) {
  const std::string start = {0, 0, 0, 1}, slice = "\x26\x01\xAF\x09";
  const SdpSession session = ReadSdp("v=0\r\nm=video 5004 RTP/AVP 96\r\na=rtpmap:96 H265/90000\r\n");
  // RTP carries units without start codes, but some senders add them. The third form has two in a
  // row, with an empty unit between them.
  for (const std::string& unit : {slice, start + slice, start + start.substr(1) + slice}) {
    network::PeerTimes times;
    const std::unique_ptr<RtpMedium> medium = RtpMedium::Open(session.media[0], Ticks(), times);
    for (const uint64_t frame : {1, 2})
      medium->Take(BigEndian(0x80E0, 2) + BigEndian(frame, 2) + BigEndian(3000 * frame, 4) + BigEndian(1, 4) + unit, "",
                   TicksPerSecond);
    SourcePacket packet;
    ASSERT_TRUE(medium->Next(packet, 2 * TicksPerSecond));
    // Whatever came in, one start code of four bytes stands before the slice.
    EXPECT_EQ(AsText(packet.Data()), start + slice);
  }
}

// A telephone may begin with comfort noise.
TEST(RtpMedium, PacketsOfAnotherTypeDontMoveTheAudio) {
  // Both are fixed payload types of RTP, and the description below offers both for the one medium.
  constexpr uint64_t G711 = 0, Noise = 13;
  const SdpSession session = ReadSdp("v=0\r\nm=audio 5004 RTP/AVP 0 13\r\n");
  network::PeerTimes times;
  const std::unique_ptr<RtpMedium> medium = RtpMedium::Open(session.media[0], Ticks(), times);
  SourcePacket packet;
  // The noise comes at second 1 and the speech at second 6, with stamps from a clock of 8000 Hz:
  // 8000 and 48000.
  for (const auto& [number, type, second] : {std::tuple(1, Noise, 1), {2, G711, 6}}) {
    medium->Take(BigEndian(0x80, 1) + BigEndian(type, 1) + BigEndian(uint64_t(number), 2) +
                     BigEndian(uint64_t(8000 * second), 4) + BigEndian(1, 4) + std::string(160, 'a'),
                 "", second * TicksPerSecond);
    // The noise must yield no packet, and the speech must yield one.
    EXPECT_EQ(medium->Next(packet, second * TicksPerSecond + TicksPerSecond / 2), type == G711);
  }
  // The speech keeps the time at which it arrived. It is not moved by the packet of the other type
  // before it.
  EXPECT_NEAR(TicksToSeconds(packet.Pts()), 6, 0.1);
}

TEST(SdpReader, ADescriptionOfThousandsOfMediaCostsFewDescriptors) {
  std::string text = "v=0\r\n";
  for (int medium = 0; medium < 3000; ++medium)
    text += "m=audio 5004 RTP/AVP 0\r\na=control:" + std::to_string(medium) + "\r\n";
  const SdpSession session = ReadSdp(text);
  // The reader has to cut the list of 3000 somewhere, but not below what the outputs can use.
  ASSERT_GE(session.media.size(), size_t(2 * NetworkOutputs)); // what the outputs can take
  EXPECT_LT(session.media.size(), 100u);
  // The media that are kept are the first ones, and each has its own control name. If there are
  // 64, the last is named 63.
  EXPECT_EQ(session.media.back().control, std::to_string(session.media.size() - 1));
}

// The sender has been replaced, or thousands of its packets are lost. What comes first are often the parameter sets.
TEST(RtpMedium, TheFirstPacketBehindALongGapCounts) {
  const SdpSession session = ReadSdp("v=0\r\nm=video 5004 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n");
  const std::string sets = "\x67\x42\x80\x0A\xDA\x04\x26\x84", slice = "\x65\x88\x84";
  // With source 1 the same sender goes on after a gap, with source 2 another one has taken its
  // place.
  for (const uint64_t source : {1, 2}) {
    network::PeerTimes times;
    const std::unique_ptr<RtpMedium> medium = RtpMedium::Open(session.media[0], Ticks(), times);
    int64_t now = TicksPerSecond;
    const auto take = [&](uint64_t number, uint64_t frame, const std::string& unit, uint64_t from) {
      // The marker is set on slices and not on the parameter sets, which do not end a picture.
      medium->Take(BigEndian(unit == sets ? 0x8060 : 0x80E0, 2) + BigEndian(number, 2) + BigEndian(3000 * frame, 4) +
                       BigEndian(from, 4) + unit,
                   "camera", now);
    };
    for (const uint64_t frame : {1, 2, 3}) take(frame, frame, slice, 1);
    now += TicksPerSecond;
    // The sets are the first packet after the jump from 3 to 20000 and share the time of the slice
    // behind them. Were this packet spent on confirming the jump, the slice would come without its
    // parameters.
    take(20000, 40, sets, source);
    take(20001, 40, slice, source);
    take(20002, 41, slice, source);
    std::string last;
    // The frame that holds the sets as well as a slice is the largest, so it is found by its size.
    for (SourcePacket packet; medium->Next(packet, now);)
      if (packet.Data().size() > last.size()) last = AsText(packet.Data());
    EXPECT_NE(last.find(sets), last.npos) << source;
  }
}

TEST(PropertyReply, IsRefusedUnlessItIsWholeAndFitsTheHostsBuffer) {
  const auto withBody = [](const std::string& length, const std::string& body) {
    return "RTSP/1.0 200 OK\r\nContent-Length: " + length + "\r\n\r\n" + body;
  };
  // A body of exactly `MostPropertyBytes` is already too long. The length 18446744073709551615 is
  // the largest 64-bit number, to which nothing can be added without a wrap. With "9" the
  // connection ends after five bytes.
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
    // Sends the prepared reply as soon as a client connects, without reading the request, and then
    // ends its side.
    const auto answer = [&, &reply = reply](auto accepted) {
      (connection = std::move(accepted))->Send(reply);
      connection->Finish();
    };
    // Port 0 lets the system choose a free one, which the URL below takes from the listener. The
    // server works on its own loop, since the request blocks this thread.
    loop.Call([&] { listener = net::TcpListener::Open(loop, {"127.0.0.1", 0}, answer); });
    InputRequest request;
    request.url = "rtsp://127.0.0.1:" + std::to_string(listener->Port());
    request.isClosed = [] { return false; };
    EXPECT_EQ(GetRtspParameter(request, "name"), value) << reply.substr(0, 60);
    // The listener and the connection are used by the loop, so they are also destroyed on it,
    // before the variables go out of scope.
    loop.Call([&] { listener.reset(), connection.reset(); });
  }
}

TEST(RtspTransport, NamesOfMediaComeBehindTheUrlOfTheSession) {
  // A leading slash does not lead back to the root of the server: "/track1" is appended to the
  // session's path. Only a name that already contains that path, like "/live/track1", is not
  // appended a second time. A query in the session's URL stays where it is, with the name behind
  // it.
  constexpr const char* Rows[][3] = {{"rtsp://a/live", "track1", "rtsp://a/live/track1"},
                                     {"rtsp://a/live", "/track1", "rtsp://a/live/track1"},
                                     {"rtsp://a/live?x=1", "/track1", "rtsp://a/live?x=1/track1"},
                                     {"rtsp://a/live", "?track=1", "rtsp://a/live/?track=1"},
                                     {"rtsp://a/live/", "/live/track1", "rtsp://a/live/track1"},
                                     {"rtsp://a/", "/track1", "rtsp://a/track1"},
                                     {"rtsp://a", "/track1", "rtsp://a/track1"}};
  for (const auto& [base, control, url] : Rows) EXPECT_EQ(ResolveControl(base, control), url) << base;
}

TEST(RtspTransport, HasTheSendersAddressUnlessThatIsOneBehindItsRouter) {
  // The stated source counts if it is as reachable as the server: both public or both private. A
  // private source behind a public server, a loopback address or a name that is no address gives
  // way to the server's own.
  const struct {
    const char *server, *source, *sender;
  } cases[] = {{"203.0.113.1", "203.0.113.2", "203.0.113.2"},
               {"203.0.113.1", "192.168.1.10", "203.0.113.1"},
               {"192.168.1.10", "127.0.0.1", "192.168.1.10"},
               {"10.1.1.1", "192.168.1.10", "192.168.1.10"},
               {"10.1.1.1", "camera", "10.1.1.1"}};
  for (const auto& [server, source, sender] : cases) {
    MediumRoute route;
    route.sockets[0] = net::BlockingUdp::Open({"127.0.0.1", 0});
    ASSERT_TRUE(TakeTransport(route, std::string("RTP/AVP;server_port=6970-6971;source=") + source, server, ""));
    // The two ports of the reply belong to the two sockets of the route, the first for the media
    // and the second for its control packets.
    EXPECT_EQ(route.peers[0].Text(), std::string(sender) + ":6970");
    EXPECT_EQ(route.peers[1].Text(), std::string(sender) + ":6971");
  }
}

TEST(Rtmp, AnApplicationEndsWhereServersLookForTheStream) {
  // The name of the stream starts behind the last slash before the query, so slashes in "?t=1:2/3"
  // do not count. If the query follows the application, the last slash of all decides. A prefix
  // such as "mp4:" keeps the path behind it whole. A name ending in .mp4 gets that prefix, and
  // .flv is cut off. Known options behind a space are removed, but " day=1" is part of the name.
  constexpr const char* Rows[][3] = {{"/live/Front Door", "live", "Front Door"},
                                     {"/live/Front%20Door?token=a/b", "live", "Front%20Door?token=a/b"},
                                     {"/live/room/cam?t=1:2/3", "live/room", "cam?t=1:2/3"},
                                     {"/live?token=a/b/cam", "live?token=a/b", "cam"},
                                     {"/vod/mp4:films/a.mp4", "vod", "mp4:films/a.mp4"},
                                     {"/vod/a.mp4", "vod", "mp4:a.mp4"},
                                     {"/vod/a.flv", "vod", "a"},
                                     {"/live/Front Door live=1 timeout=5", "live", "Front Door"},
                                     {"/live/cam?t=a/b pageUrl=http://c/d", "live", "cam?t=a/b"},
                                     {"/live/a day=1", "live", "a day=1"},
                                     {"/live", "live", ""},
                                     {"", "", ""}};
  for (const auto& [target, application, stream] : Rows) {
    const network::RtmpNames names = network::RtmpNamesIn(*net::ParseUrl("rtmp://host" + std::string(target)));
    EXPECT_EQ(names.application, application) << target;
    EXPECT_EQ(names.stream, stream) << target;
  }
}

// The network or the process stalls. First come the packets that were on their way, then those that the sender has not
// dropped. If the sender has been restarted instead, nothing is missing.
TEST(ReceivedTimes, TellAGapBehindAStallFromARestart) {
  constexpr double Begin = 1000, Period = 0.04, Stall = 40, Waiting = 12;
  // Zero stands for a sender that went on through the stall, 5000 for one whose clock jumped with
  // its restart.
  for (const double restartedAt : {0., 5000.}) {
    Timeline timeline;
    double last = 0;
    const auto place = [&](int stream, double sent, double arrival) {
      SourcePacket packet = PacketAt(sent, stream);
      timeline.Place(packet, SecondsToTicks(Begin + arrival), {});
      return TicksToSeconds(packet.Pts()) - Begin;
    };
    for (double sent = 0; sent < 100; sent += Period) {
      // What was sent between second 22 and second 50 does not arrive at all.
      if (sent > 10 + Waiting && sent < 10 + Stall) continue;
      // Packets sent from second 10 on were under way and arrive together at second 50. Later ones
      // arrive when they are sent.
      const double arrival = sent > 10 ? std::max(sent, 10 + Stall) : sent;
      const double stamp = sent + (sent > 30 ? restartedAt : 0);
      const double picture = place(0, stamp, arrival), audio = place(1, stamp, arrival);
      ASSERT_NEAR(picture, audio, 0.001) << sent;
      // Without a restart the 28 missing seconds must remain as a gap, so the time equals the one
      // of sending.
      if (!restartedAt) {
        ASSERT_NEAR(picture, sent, 0.001);
      }
      // Holds in both cases: time may go back by less than half a frame and may run ahead of the
      // arrival by at most 0.2 s.
      ASSERT_GT(picture, last - Period / 2) << sent;
      ASSERT_LE(picture, arrival + 0.2) << sent;
      last = picture;
    }
  }
}

// An Ogg radio sends a page of many packets once it is full.
TEST(ReceivedTimes, TheNextSongOfARadioFollowsAtOnce) {
  constexpr double Packet = 0.02, Page = 1, Song = 5.5;
  Timeline timeline;
  std::vector<double> times;
  for (double start = 0; start < 3 * Song; start += Song)
    for (int number = 0; number < std::lround(Song / Packet); ++number) {
      // A packet arrives when its page is full: the one at 2.4 s comes at 3 s. The last page of a
      // song is only half a page and ends with the song at 5.5 s.
      const double sent = number * Packet, full = std::min((std::floor(sent / Page) + 1) * Page, Song);
      // The stamps begin at 0 again with each song, while the arrival goes on.
      SourcePacket packet = PacketAt(sent);
      timeline.Place(packet, SecondsToTicks(start + full), {.isRadio = true});
      times.push_back(TicksToSeconds(packet.Pts()));
      if (times.size() > 1) {
        // The distance is 0.02 s at a change of song too, although the stamps fall back there and
        // the pages arrive in bursts.
        ASSERT_NEAR(times.back() - times[times.size() - 2], Packet, 0.001) << start + sent;
      }
    }
}

// The clock of a transport stream starts over after 26.5 hours, and the demuxer counts on. One that begins later has
// missed that.
TEST(ReceivedTimes, AStreamThatJoinsAfterAWrapIsInSync) {
  // The clock has 33 bits and runs at 90 kHz, so it starts over after about 95,444 seconds.
  constexpr double Wrap = double(uint64_t(1) << 33) / 90000, Late = 0.4;
  Timeline timeline;
  // Stream 0 counts on past the wrap, while stream 1 begins behind it with the stamp 0.6. That
  // means `Wrap` + 0.6, which is 0.4 s before the packet of stream 0 that arrives with it, so its
  // place is 2.6.
  for (const auto& [stream, sent, arrival] :
       {std::tuple(0, Wrap - 1, 1), {0, Wrap, 2}, {0, Wrap + 1, 3}, {1, 1 - Late, 3}}) {
    SourcePacket packet = PacketAt(sent, stream);
    timeline.Place(packet, arrival * TicksPerSecond, {});
    EXPECT_NEAR(TicksToSeconds(packet.Pts()), arrival - (stream ? Late : 0), 0.001);
  }

  hls::PacketBuffer buffer(2);
  const auto track = std::make_shared<const StreamInfo>(DescribeAudioStream(audio::Pcm, {}));
  for (const size_t rendition : {0, 1}) {
    buffer.AwaitDemand(rendition);
    buffer.Announce(rendition, {track}, /*isInterleaved=*/false);
  }
  // The same for two renditions, with times that count from the first packet: `Wrap` - 1 is 0, and
  // the stamp 1.4 of the second rendition is 2.4.
  for (const auto& [rendition, sent, time] :
       {std::tuple(0, Wrap - 1, 0.), {0, Wrap, 1.}, {0, Wrap + 1, 2.}, {1, 1 + Late, 2 + Late}}) {
    // The other rendition is marked as lagging, so that `Pop` does not wait for a packet from it.
    buffer.SetLagging(size_t(1 - rendition));
    buffer.Push(size_t(rendition), 0, PacketAt(sent), track);
    const std::optional<hls::PacketBuffer::Out> out = buffer.Pop([] { return false; });
    ASSERT_TRUE(out);
    EXPECT_NEAR(TicksToSeconds(out->packet.Dts()), time, 0.001);
  }
}

// The encoder has been away, and one rendition goes on first.
TEST(PacketBuffer, ARenditionThatLagsFromTheStartOnIsTakenOnceItComes) {
  hls::PacketBuffer buffer(2);
  const auto track = std::make_shared<const StreamInfo>(DescribeAudioStream(audio::Pcm, {}));
  for (const size_t rendition : {0, 1}) {
    buffer.AwaitDemand(rendition);
    buffer.Announce(rendition, {track}, /*isInterleaved=*/false);
  }
  // Without this the packets of rendition 0 would be held back for those of rendition 1, which has
  // none yet.
  buffer.SetLagging(1);
  for (const double time : {1, 2}) {
    buffer.Push(0, 0, PacketAt(time), track);
    ASSERT_TRUE(buffer.Pop([] { return false; }));
  }
  // Runs on a thread of its own because a push may block. If it did here, the wait below would
  // fail after five seconds instead of hanging the test.
  const std::future<void> pushed = std::async(std::launch::async, [&] { buffer.Push(1, 0, PacketAt(2), track); });
  EXPECT_EQ(pushed.wait_for(std::chrono::seconds(5)), std::future_status::ready);
  // Comes before the end of the scope, where the destructor of a future from `std::async` waits
  // for its thread.
  buffer.Close();
}

// The playlist, its server and all that it names are replaced while the host has chosen another language.
TEST(SegmentFeed, LoadsAllAnewWhereItBeginsAgain) {
  const TemporaryDirectory directory;
  directory.Write("a.m3u8", "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MAP:URI=\"header\"\n#EXTINF:1,\nsegment\n");
  directory.Write("segment", "frames");
  const std::string url = http_client::LocalUrl(directory.File("a.m3u8"));
  hls::SegmentFeed feed({.session = std::make_shared<http_client::DownloadSession>(url),
                         .memory = std::make_shared<NetworkMemory>(),
                         .isCanceled = [] { return false; },
                         .sleepUntil = [](auto) {},
                         .findUrl = [] { return std::string(); },
                         .onIdle = [] {},
                         .mostPlaylistBytes = 1 << 20},
                        url);
  // The second round replaces the header under the same name. If the feed kept the one it had
  // loaded, it would deliver "old" again.
  for (const std::string header : {"old", "new"}) {
    directory.Write("header", header);
    feed.Begin({});
    ASSERT_TRUE(feed.Next());
    // Three bytes hold either header completely and then just the beginning of "frames". The
    // second `Begin` thus comes in the middle of a segment, whose rest must not show up.
    uint8_t bytes[3];
    for (const std::string& expected : {header, std::string("fra")}) {
      ASSERT_EQ(feed.Read(bytes), sizeof bytes);
      EXPECT_EQ(AsText(bytes), expected);
    }
  }
}

TEST(Selection, GoesOnWithWhatASenderHasInPlaceOfWhatWasChosen) {
  constexpr auto Video = MediaInfo::Type::Video, Audio = MediaInfo::Type::Audio;
  using Stream = std::tuple<MediaInfo::Type, int32_t, int32_t>; // with its id and its program
  // What is still offered is kept. If the audio is gone, the first one in the program of the
  // chosen video takes its place: with video 2 of program 2 that is 5, not 3. Audio that was not
  // wanted stays off as long as the video is there. If nothing chosen is left, the first video and
  // the first audio are taken, even where there was only audio before.
  const struct {
    const char* name;
    Selection::Ids chosen;
    std::vector<Stream> offered;
    Selection::Ids expected;
  } cases[] = {{"all is there", {2, 4}, {{Video, 1, 1}, {Video, 2, 1}, {Audio, 3, 1}, {Audio, 4, 1}}, {2, 4}},
               {"all is gone", {2, 4}, {{Video, 5, 1}, {Audio, 6, 1}, {Audio, 7, 1}}, {5, 6}},
               {"the audio is gone",
                {2, 4},
                {{Video, 1, 1}, {Audio, 3, 1}, {Video, 2, 2}, {Audio, 5, 2}, {Audio, 6, 2}},
                {2, 5}},
               {"no audio was wanted", {2, NoStreamId}, {{Video, 2, 1}, {Audio, 5, 1}, {Audio, 6, 1}}, {2, NoStreamId}},
               {"a radio station has video now", {NoStreamId, 4}, {{Video, 2, 1}, {Audio, 5, 1}}, {2, 5}}};
  for (const auto& [name, chosen, offered, expected] : cases) {
    std::vector<MediaInfo> infos;
    for (const auto& [type, id, program] : offered) {
      MediaInfo& info = infos.emplace_back();
      info.type = type, info.streamId = id, info.programId = program;
    }
    Selection selection;
    // The choice comes before the offer, as with a host that chose from an earlier list of
    // streams.
    ASSERT_TRUE(selection.Choose(0, chosen));
    selection.Offer(infos);
    const Selection::Ids found = selection.Chosen(0);
    EXPECT_EQ(std::pair(found.video, found.audio), std::pair(expected.video, expected.audio)) << name;
  }
}

// RTP has PTS only. A pause between two frames must not become a pause between the DTS and the PTS of one, or a
// recording that starts there would start with the pause.
TEST(ReceivedTimes, DtsFollowTheVideoOverAPause) {
  constexpr int Group = 3, Depth = 1; // the last frame of three comes first
  // The depth is stated or, with 0, has to be learned from the frames. In the second case the real
  // period is ten times the stated one.
  for (const auto& [period, statedDepth] : {std::pair(0.04, Depth), {0.4, Depth}, {0.04, 0}}) {
    Timeline timeline;
    int64_t last = NoTime;
    for (int number = 0; number < 300; ++number) {
      // In each group the last frame is decoded first. The packets 1, 2, 3 are shown as 3, 1, 2,
      // and the packets 4, 5, 6 as 6, 4, 5.
      const int shown = number % Group == 1 ? number + Group - 1 : std::max(number - 1, 0);
      // Packets after number 150 are shown 15 seconds later, which makes the pause.
      const double time = shown * period + (number > 150 ? 15 : 0);
      SourcePacket packet;
      packet.libav->pts = packet.libav->dts = SecondsToTicks(time);
      timeline.Place(packet, SecondsToTicks(1000 + time),
                     {.hasDts = false, .reorderDepth = statedDepth, .period = SecondsToTicks(0.04)});
      const int64_t decoded = packet.Dts(), presented = packet.Pts();
      const bool isKnown = statedDepth || number > Group; // else the first frames show it
      ASSERT_TRUE(!isKnown || std::abs(TicksToSeconds(presented) - 1000 - time) < 0.001) << number;
      // Six periods are 0.24 s at 25 frames a second. A DTS left behind on the far side of the
      // pause would be 15 s away.
      ASSERT_LE(presented - decoded, SecondsToTicks(6 * period)) << number;
      // Each DTS must be greater than the one before, across the pause as well.
      ASSERT_TRUE(last == NoTime || decoded > last) << number;
      last = decoded;
    }
  }
}

// Encoders announce B-frames also where they make none.
TEST(ReceivedTimes, DtsOfSlidesStayNearThem) {
  constexpr int StatedDepth = 2;
  // The slides are 10 s apart, whichever period is stated. Two frames of reordering at 10 s each
  // would put the DTS 20 s before the PTS, but it may be one second at most.
  for (const double stated : {0.04, 10.0}) {
    Timeline timeline;
    int64_t last = NoTime;
    for (double time = 0; time < 100; time += 10) {
      SourcePacket packet;
      packet.libav->pts = packet.libav->dts = SecondsToTicks(time);
      timeline.Place(packet, SecondsToTicks(1000 + time),
                     {.hasDts = false, .reorderDepth = StatedDepth, .period = SecondsToTicks(stated)});
      EXPECT_NEAR(TicksToSeconds(packet.Pts()) - 1000, time, 0.001);
      EXPECT_LE(packet.Pts() - packet.Dts(), TicksPerSecond);
      EXPECT_GT(packet.Dts(), last);
      last = packet.Dts();
    }
  }
}

// The sender's clock drifts. After a day, the viewer of a playlist must be as far behind it as at the start.
TEST(Pace, StaysAsFarBehindALiveSenderWhateverItsClock) {
  // At a speed of 1.0002 the sender gains 17.28 s in a day. A viewer who kept to his own clock
  // would end up almost twice as far behind, and with 0.9998 he would use up nearly the whole
  // distance.
  constexpr double Day = 24 * 3600, Segment = 6, Distance = 18, Step = 0.5;
  for (const double speed : {1.0002, 1.0, 0.9998}) {
    Pace pace;
    double now = 0;
    for (double time = 0; now < Day; time += Step) {
      // Only whole segments are in the playlist. At the start 18 s are there. If the viewer is at
      // 5 s when the sender is at 23 s, the playlist reaches to 18 s and is 13 s ahead.
      const double sent = now * speed + Distance, ahead = sent - std::fmod(sent, Segment) - time;
      // Nothing ahead would mean that the viewer has caught up with the playlist and has to stop.
      ASSERT_GT(ahead, 0) << speed << " " << now;
      ASSERT_NEAR(sent - time, Distance, 2) << speed << " " << now;
      InputPacket packet;
      packet.libav->dts = SecondsToTicks(time);
      packet.ahead = SecondsToTicks(ahead);
      // The simulated clock moves on to the time that `Schedule` gives the packet, and `max` keeps
      // it from running backwards. A whole day thus passes without any real waiting.
      now = std::max(now, TicksToSeconds(pace.Schedule(packet, SecondsToTicks(now))));
    }
  }
}

} // namespace
} // namespace orva::source
