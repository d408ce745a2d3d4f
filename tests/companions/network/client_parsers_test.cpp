// This tests what a client's own parsers make of bytes that our servers never send.
#include "companions/engine/network/source/av1_depacketizer.h"
#include "companions/engine/network/source/rtp_times.h"
#include "companions/engine/network/source/rtsp_parameters.h"
#include "companions/net/tcp.h"

#include <algorithm>
#include <functional>
#include <map>

#include <gtest/gtest.h>

namespace orva::source {
namespace {

using Data = std::vector<uint8_t>;

TEST(Av1Depacketizer, TakesEveryFormOfAggregationAndDropsWhatIsIncomplete) {
  // In the expected unit each part has its size written in: the part 0x08, 1 becomes 0x0A, 1, 1,
  // with a flag set in its first byte and the length 1 after it.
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
    SourcePacket packet;
    const auto take = [&](const Data& payload, int64_t time) {
      packet.SetData(payload);
      packet.libav->pts = time;
      return depacketizer.Take(packet);
    };
    // Payloads of one time belong to one unit, so nothing comes out until a payload of a later
    // time shows that the unit is complete.
    for (const Data& payload : payloads) EXPECT_FALSE(take(payload, 0));
    ASSERT_TRUE(take({0x10, 0x30}, 1));
    // The unit begins with a delimiter of 2 bytes, which is the same in all cases and is skipped
    // here.
    EXPECT_EQ(Data(packet.Data().begin() + 2, packet.Data().end()), unit);
  }
}

TEST(PropertyReply, IsRefusedUnlessItIsWholeAndFitsTheHostsBuffer) {
  const auto withBody = [](const std::string& length, const std::string& body) {
    return "RTSP/1.0 200 OK\r\nContent-Length: " + length + "\r\n\r\n" + body;
  };
  // A body of exactly MostPropertyBytes is already too long. The next length is the highest of 64
  // bits, so adding anything to it would wrap round to a small number. Then come a body that ends
  // after 5 of 9 bytes and a reply without a status line.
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
      // The end of the stream tells the client that no more will come, so the short body is seen
      // as cut off and not as late.
      connection->Finish();
    };
    loop.Call([&] { listener = net::TcpListener::Open(loop, {"127.0.0.1", 0}, answer); });
    InputRequest request;
    request.url = "rtsp://127.0.0.1:" + std::to_string(listener->Port());
    request.isClosed = [] { return false; };
    EXPECT_EQ(GetRtspParameter(request, "name"), value) << reply.substr(0, 60);
    // Both were made on the loop's thread and are destroyed there, before the variables they are
    // kept in go out of scope.
    loop.Call([&] { listener.reset(), connection.reset(); });
  }
}

// This sends audio and video that belong together at each moment. `skew` is what libav's times of either are off by.
struct RtpSession {
  struct Sent {
    double moment, time; // the media's own, and what became of it
  };
  using Skew = std::function<double(double moment)>;

  // This only queues the events; Run() plays them. A picture comes every 40 ms and a piece of
  // sound every 20 ms, and from `reportedFrom` on they are marked as covered by a report.
  void Send(StreamKind kind, double from, double to, const Skew& skew, double reportedFrom) {
    const double step = kind == StreamKind::Video ? 0.04 : 0.02;
    for (double moment = from; moment < to; moment += step)
      events.emplace(moment, Event{kind, skew(moment), moment >= reportedFrom});
  }

  void Run() {
    RtpTimes times;
    for (const auto& [moment, event] : events) {
      const bool isVideo = event.kind == StreamKind::Video;
      // The two clocks start at 100 s and 1000 s, so that mixing them up would show at once. Only
      // the first has the skew.
      const int64_t time = times.Correct({isVideo, event.kind, event.isReported, 0, isVideo ? 400'000 : 200'000,
                                          SecondsToTicks(moment + event.skew + 100), SecondsToTicks(moment + 1000)});
      (isVideo ? video : audio).push_back({moment, TicksToSeconds(time)});
    }
  }

  // The streams have no common moments, so each is measured against the first entry at or after
  // the moment. Both must have one, which is why the tests stop asking before the streams end.
  double Lag(double moment) const { // of the picture behind the sound
    const auto at = [&](const std::vector<Sent>& sent) {
      const auto found = std::ranges::lower_bound(sent, moment, {}, &Sent::moment);
      return found->time - found->moment;
    };
    return at(video) - at(audio);
  }

  // A jump back counts like a jump ahead. With fewer than two entries the result is 0.
  static double LongestStep(const std::vector<Sent>& sent) {
    double longest = 0;
    for (size_t i = 1; i < sent.size(); ++i) longest = std::max(longest, std::abs(sent[i].time - sent[i - 1].time));
    return longest;
  }

  struct Event {
    StreamKind kind;
    double skew;
    bool isReported;
  };
  // Sorted by moment, so that sound and picture are interleaved as they would arrive, although
  // they are queued one after the other.
  std::multimap<double, Event> events;
  std::vector<Sent> video, audio;
};

TEST(RtpTimes, GoOnEvenlyAndTogetherWhateverTheReportsSay) {
  const auto none = [](double) { return 0.0; };
  {
    SCOPED_TRACE("the first report of the audio is off by 1.2 s, and the next is right");
    RtpSession session;
    // From 1 s to 4 s the video is already shifted by 1.2 s and the audio is not. Their times must
    // stay together all the same, and no step may exceed the usual one by 5 ms or more.
    session.Send(
        StreamKind::Audio, 0, 20, [](double moment) { return moment < 4 ? 0 : 1.2; }, 0);
    session.Send(
        StreamKind::Video, 0, 20, [](double moment) { return moment < 1 ? 0 : 1.2; }, 1);
    session.Run();
    EXPECT_LT(RtpSession::LongestStep(session.video), 0.045);
    EXPECT_LT(RtpSession::LongestStep(session.audio), 0.025);
    for (double moment = 0; moment < 19; ++moment) EXPECT_NEAR(session.Lag(moment), 0, 0.01) << moment;
  }
  {
    SCOPED_TRACE("the same, but the report of the video is there from the start");
    RtpSession session;
    // Audio starts 1 ms late so that the video comes first. The lag is checked only from 1 s on,
    // which leaves time to settle.
    session.Send(
        StreamKind::Audio, 0.001, 20, [](double moment) { return moment < 4 ? 1.2 : 0; }, 0);
    session.Send(StreamKind::Video, 0, 20, none, 0);
    session.Run();
    EXPECT_LT(RtpSession::LongestStep(session.audio), 0.025);
    for (double moment = 1; moment < 19; ++moment) EXPECT_NEAR(session.Lag(moment), 0, 0.01) << moment;
  }
  {
    SCOPED_TRACE("the video waits 2 s for a key frame, and the first report comes later still");
    RtpSession session;
    session.Send(StreamKind::Audio, 0, 20, none, 3);
    // With a skew of -2 the first picture, at 2 s, gets the time 0 like the first sound, as if
    // both had begun together. The allowance of 0.04 s is one picture.
    session.Send(
        StreamKind::Video, 2, 20, [](double moment) { return moment < 3 ? -2 : 0; }, 3);
    session.Run();
    EXPECT_LT(RtpSession::LongestStep(session.video), 0.045);
    for (double moment = 2; moment < 19; ++moment) EXPECT_NEAR(session.Lag(moment), 0, 0.04) << moment;
  }
  {
    SCOPED_TRACE("both begin 50 ms apart, which the reports tell");
    RtpSession session;
    session.Send(StreamKind::Audio, 0, 40, none, 1);
    // The gap of 50 ms has to be closed in small portions: a step must stay under 45 ms, 5 ms more
    // than usual. By 38 s no more than 2 ms may be left.
    session.Send(
        StreamKind::Video, 0, 40, [](double moment) { return moment < 1 ? -0.05 : 0; }, 1);
    session.Run();
    EXPECT_LT(RtpSession::LongestStep(session.video), 0.045);
    EXPECT_NEAR(session.Lag(38), 0, 0.002);
  }
  {
    SCOPED_TRACE("the sender pauses for 3 s");
    RtpSession session;
    for (const StreamKind kind : {StreamKind::Audio, StreamKind::Video})
      for (const double start : {0, 8}) session.Send(kind, start, start + 5, none, 0);
    session.Run();
    EXPECT_NEAR(RtpSession::LongestStep(session.video), 3.04, 0.01);
    EXPECT_NEAR(session.Lag(12), 0, 0.001);
  }
}

} // namespace
} // namespace orva::source
