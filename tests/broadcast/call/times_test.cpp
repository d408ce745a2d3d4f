#include "engine/network/call/lip_sync.h"
#include "engine/network/call/media_times.h"
#include "engine/network/call/peer_times.h"
#include "engine/network/call/tracks.h"
#include "tests/support/wait.h"

#include <array>
#include <cstdlib>
#include <mutex>
#include <utility>

#include <gst/app/gstappsrc.h>
#include <gtest/gtest.h>

namespace orva::call {
namespace {

constexpr int64_t Millisecond = 1'000'000, Second = 1000 * Millisecond;

TEST(ArrivalTimes, BelieveADelayOnlyWhenItLasts) {
  constexpr int64_t Way = 10 * Millisecond, Long = 300 * Millisecond;
  constexpr int Late = 100, EndOfLate = 110, Stall = 150, EndOfStall = 300, LongerWay = 400, Believed = 501;
  constexpr int OtherClock = 600, End = 650;
  ArrivalTimes times(8000);
  for (int packet = 0; packet < End; ++packet) {
    const auto sent = [](int number) { return Second + number * 20 * Millisecond; };
    const bool isLate = (packet >= Late && packet < EndOfLate) || packet >= LongerWay;
    const int64_t arrival = std::max(sent(packet) + Way + packet % 3 * Millisecond + (isLate ? Long : 0),
                                     packet >= Stall ? sent(EndOfStall) : 0);
    const uint32_t rtpTime = uint32_t(packet * 160) - 5000 + (packet >= OtherClock ? 1'000'000 : 0);
    times.Take(rtpTime, arrival);
    if (packet < LongerWay || packet >= Believed) {
      EXPECT_NEAR(double(times.TimeOf(rtpTime)), double(sent(packet) + Way + (packet >= Believed ? Long : 0)),
                  2 * Millisecond)
          << packet;
    }
    EXPECT_EQ(times.IsStalled(), packet >= Stall && sent(EndOfStall) - sent(packet) > Way + Second / 2) << packet;
  }
}

// Audio and video are captured at the same time, and arrive as they do in these faults.
TEST(MediaTimes, KeepAudioAndVideoTogetherThroughFaults) {
  constexpr int64_t Fault = 10 * Second, End = 25 * Second;
  const struct {
    const char* name;
    int64_t staleStart, heldUp, lost, audioStoodStill; // how long; all but the first begin at `Fault`
    int64_t settled;                                   // after the fault
  } cases[] = {
      {"the first packet of the sound is old", 1500 * Millisecond, 0, 0, 0, 0},
      {"the peer was stopped, and catches up", 0, 3 * Second, 0, 0, 0},
      {"an outage", 0, 0, 8 * Second, 0, 0},
      {"the peer was stopped, and its sound card too", 0, 0, 3 * Second, 3 * Second, 1100 * Millisecond},
  };
  for (const auto& [name, staleStart, heldUp, lost, audioStoodStill, settled] : cases) {
    std::atomic<int64_t> audioError = 0;
    ArrivalTimes arrivals[] = {ArrivalTimes(48000), ArrivalTimes(90000)};
    MediaTimes times[] = {{/*isVideo=*/false, audioError}, {/*isVideo=*/true, audioError}};
    int64_t last[2] = {}, lag[2] = {};
    for (int64_t captured = Second; captured < End; captured += 20 * Millisecond) {
      if (captured >= Fault && captured < Fault + lost) continue;
      for (const bool isVideo : {false, true}) {
        const int64_t clockRate = isVideo ? 90000 : 48000, way = (isVideo ? 40 : 20) * Millisecond;
        const int64_t stoodStill = !isVideo && captured >= Fault ? audioStoodStill : 0;
        const int64_t isOld = !isVideo && captured == Second ? staleStart : 0;
        const auto rtpTime = uint32_t((captured - stoodStill - isOld) / Millisecond * clockRate / 1000);
        const int64_t arrival = std::max(captured + way, captured >= Fault && heldUp ? Fault + heldUp : 0);
        arrivals[isVideo].Take(rtpTime, arrival);
        const int64_t time =
            times[isVideo].TimeOf(rtpTime, uint32_t(clockRate), arrivals[isVideo].TimeOf(rtpTime), arrival);
        EXPECT_GT(time, std::exchange(last[isVideo], time)) << name << " at " << captured;
        lag[isVideo] = time - captured;
      }
      if (captured < Fault || captured >= Fault + lost + settled) {
        EXPECT_LT(std::abs(lag[0] - lag[1]), 60 * Millisecond) << name << " at " << captured;
      }
    }
  }
}

// A sender report moves the estimates, a stall makes packets late, and each has its own small error.
TEST(MediaTimes, RiseEvenlyAndFollowACorrectionBitByBit) {
  constexpr int64_t Frame = 33'333'333;
  const struct {
    bool isVideo;
    double share;                       // of a frame, by which it may be longer or shorter
    int64_t correction, nearlyDoneFrom; // the latter is a frame
  } cases[] = {{true, 0.76, 300 * Millisecond, 120},
               {true, 0.26, -300 * Millisecond, 135},
               {false, 0.11, 300 * Millisecond, 200},
               {false, 0.11, -300 * Millisecond, 200}};
  for (const auto& [isVideo, share, correction, nearlyDoneFrom] : cases) {
    std::atomic<int64_t> audioError = 0;
    MediaTimes times(isVideo, audioError);
    int64_t last = 0;
    for (int64_t frame = 0; frame < 600; ++frame) {
      const int64_t sent = Second + frame * Frame, heldUpUntil = Second + 500 * Frame;
      const int64_t now = frame > 350 ? std::max(sent, heldUpUntil) : sent;
      const int64_t estimate = sent + (frame > 100 ? correction : 0) + (frame % 3) * Millisecond;
      const int64_t time = times.TimeOf(uint32_t(frame * 3000), 90000, estimate, now);
      EXPECT_EQ(times.TimeOf(uint32_t(frame * 3000), 90000, estimate + 5 * Millisecond, now), time);
      if (frame) {
        EXPECT_NEAR(double(time - last), double(Frame), double(Frame) * share) << frame;
      }
      last = time;
      const int64_t error = std::abs(time - sent - (frame > 100 ? correction : 0));
      if (frame == 300 || frame == 599) {
        EXPECT_LT(error, 10 * Millisecond) << frame;
      }
      if (frame == nearlyDoneFrom) {
        EXPECT_LT(error, 60 * Millisecond) << isVideo;
      }
    }
  }
}

// A sender report moves the audio. That is done over seconds, so that it isn't heard.
TEST(MediaTimes, ThePictureStaysWithItsAudioWhileThatIsCorrected) {
  for (const int64_t correction : {260 * Millisecond, -260 * Millisecond}) {
    std::atomic<int64_t> audioError = 0;
    MediaTimes audio(/*isVideo=*/false, audioError), picture(/*isVideo=*/true, audioError);
    for (int64_t now = Second; now < 8 * Second; now += 20 * Millisecond) {
      const auto rtpTime = [&](uint32_t clockRate) { return uint32_t(now / Millisecond * clockRate / 1000); };
      const int64_t moved = now > 2 * Second ? correction : 0;
      const int64_t audioLag = audio.TimeOf(rtpTime(48000), 48000, now + moved, now) - now - moved;
      const int64_t pictureLag = picture.TimeOf(rtpTime(90000), 90000, now, now) - now;
      if (now < 2 * Second || now > 2800 * Millisecond) {
        EXPECT_LT(std::abs(pictureLag - audioLag), 60 * Millisecond) << now;
      }
    }
  }
}

// Audio and video are captured together. The video takes 100 ms longer, which only the peer's reports show.
TEST(PeerTimes, KeepAudioAndVideoTogetherByReportsWithFaults) {
  constexpr int64_t Start = 10 * Second, Aligned = 18 * Second, Fault = 30 * Second, Hour = 3600 * Second;
  constexpr int64_t Period = 20 * Millisecond, ReportPeriod = 5 * Second, WallClock = 1'700'000'000 * Second;
  const struct {
    const char* name;
    int64_t late = 0, copies = 1, lastReport = Hour;
    int64_t wrong = 0;                 // the audio's first report from the fault on
    int64_t clockStep = 0;             // of the peer's wall clock, at the fault
    int64_t pause = 0, stoodStill = 0; // of the audio, from the fault on, and of its clock meanwhile
    double drift = 0;                  // of the audio's clock
    int64_t settled = 0;               // after the fault
    int64_t end = 60 * Second;
  } cases[] = {
      {.name = "reports come late", .late = 3 * Second},
      {.name = "reports come often", .copies = 10},
      {.name = "reports stop", .lastReport = Fault, .drift = 1e-4, .end = Hour},
      {.name = "the sound's clock is slow", .drift = -2e-4, .end = Hour},
      {.name = "one report is somewhat wrong", .wrong = -400 * Millisecond},
      {.name = "one report is wrong", .wrong = 800 * Millisecond},
      {.name = "one report is from another age", .wrong = -50 * 365 * 24 * Hour},
      {.name = "the peer sets its clock back", .clockStep = -Hour},
      {.name = "the peer sets its clock a bit", .clockStep = 2 * Second},
      {.name = "a pause", .pause = 12 * Second},
      {.name = "a long pause", .pause = Hour / 2, .drift = 1e-4, .settled = Hour / 2 + ReportPeriod, .end = Hour},
      {.name = "a pause of the clock, too",
       .pause = 3 * Second,
       .stoodStill = 3 * Second,
       .settled = 4100 * Millisecond},
  };
  for (const auto& test : cases) {
    PeerTimes times;
    const std::shared_ptr<PeerTimes::Stream> streams[] = {times.AddStream(), times.AddStream()};
    int64_t lag[2] = {}, apart = 0, longest = 0;
    for (int64_t now = Start; now < test.end; now += Period) {
      const bool hasFault = now >= Fault, isPaused = hasFault && now < Fault + test.pause;
      for (const bool isVideo : {false, true}) {
        if (!isVideo && isPaused) continue;
        const uint32_t clockRate = isVideo ? 90000 : 48000;
        const auto rtpTimeAt = [&](int64_t time) {
          const int64_t stoodStill = !isVideo && time >= Fault ? test.stoodStill : 0;
          return uint32_t(int64_t(double(time - stoodStill) / Second * clockRate * (isVideo ? 1 : 1 + test.drift)));
        };
        times.TakePacket(*streams[isVideo], clockRate, rtpTimeAt(now), now + (isVideo ? 120 : 20) * Millisecond);
        lag[isVideo] = times.TimeOf(*streams[isVideo], rtpTimeAt(now)).value_or(0) - now;
        const int64_t reported = now - test.late;
        if (reported < Start || reported > test.lastReport || reported % ReportPeriod != (isVideo ? 2 * Second : 0))
          continue;
        const int64_t wrong = !isVideo && reported == Fault ? test.wrong : 0;
        const int64_t peerTime = WallClock + reported + wrong + (reported >= Fault ? test.clockStep : 0);
        for (int64_t copy = 0; copy < test.copies; ++copy)
          times.TakeReport(*streams[isVideo], rtpTimeAt(reported), peerTime, "peer");
      }
      if (now < Aligned || isPaused || (hasFault && now < Fault + test.settled)) continue;
      apart = std::max(apart, std::abs(lag[0] - lag[1]));
      longest = std::max({longest, lag[0], lag[1]});
    }
    EXPECT_LT(apart, 20 * Millisecond) << test.name;
    EXPECT_LT(longest, 140 * Millisecond) << test.name;
  }
}

// Two seconds of audio come in one burst. One packet has an RTP time that is three seconds too late.
TEST(LipSync, KeepsTheClockWhenPacketsComeLateOrHaveAWrongTime) {
  constexpr int Packets = 300, FirstLate = 100, EndOfLate = 200, Wrong = 250, Samples = 160;
  constexpr GstClockTime Period = 20 * GST_MSECOND;
  ASSERT_TRUE(StartGStreamer({"rtpbin", "appsrc"}));
  std::mutex lock; // guards the times
  std::vector<GstClockTime> times;
  Pipeline pipeline;
  GstElement *const source = pipeline.Add("appsrc"), *const session = pipeline.Add("rtpbin");
  PrepareRtpBin(session);
  std::make_shared<LipSync>()->Watch(session);
  const CapsRef caps = MakeRtpCaps(*FindCodec("PCMU"), 0);
  g_object_set(source, "caps", caps.get(), "format", GST_FORMAT_TIME, nullptr);
  OnSignal<GstCaps*(GstElement*, guint, guint)>(session, "request-pt-map",
                                                [&](GstElement*, guint, guint) { return gst_caps_ref(caps.get()); });
  OnSignal<void(GstElement*, GstPad*)>(session, "pad-added", [&](GstElement*, GstPad* pad) {
    if (GST_PAD_IS_SINK(pad)) return;
    AddProbe(pad, GST_PAD_PROBE_TYPE_BUFFER, [&](GstPad*, GstPadProbeInfo* info) {
      const std::lock_guard guard(lock);
      times.push_back(GST_BUFFER_PTS(GST_PAD_PROBE_INFO_BUFFER(info)));
      return GST_PAD_PROBE_OK;
    });
    DiscardPackets(pipeline, pad);
  });
  ASSERT_TRUE(gst_element_link_pads(source, "src", session, "recv_rtp_sink_0") && pipeline.Play());

  const GstClockTime start = GstClockTime(g_get_monotonic_time()) * GST_USECOND;
  // GStreamer makes what is sent from it, under locks that the thread sanitizer doesn't see.
  const BufferRef model(gst_buffer_new_allocate(nullptr, 12 + Samples, nullptr));
  for (int packet = 0; packet < Packets; ++packet) {
    std::array<uint8_t, 12 + Samples> bytes = {0x80};
    GST_WRITE_UINT16_BE(&bytes[2], packet);
    GST_WRITE_UINT32_BE(&bytes[4], packet * Samples + (packet == Wrong ? 3 * 8000 : 0));
    gst_buffer_fill(model.get(), 0, bytes.data(), bytes.size());
    const bool isLate = packet >= FirstLate && packet < EndOfLate;
    GST_BUFFER_PTS(model.get()) = GST_BUFFER_DTS(model.get()) = start + (isLate ? EndOfLate : packet) * Period;
    ASSERT_EQ(gst_app_src_push_buffer(GST_APP_SRC(source), gst_buffer_copy_deep(model.get())), GST_FLOW_OK);
  }
  EXPECT_TRUE(test::WaitUntil([&] {
    const std::lock_guard guard(lock);
    return times.size() == Packets;
  }));
  pipeline.Stop();
  for (size_t packet = 0; packet < times.size(); ++packet)
    EXPECT_NEAR(double(times[packet] - start) / GST_MSECOND, double(packet * Period) / GST_MSECOND, 5) << packet;
}

} // namespace
} // namespace orva::call
