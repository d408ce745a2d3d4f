/*
 * Checks how the call code times RTP packets that arrive late. The first test gives ArrivalTimes
 * computed arrival times and compares its answers with them, without a pipeline. The second pushes
 * packets from an appsrc through an rtpbin that PrepareJitterBuffers has set up, while a pad probe
 * on a streaming thread collects the timestamps that come out. The probe and the test share that
 * list, so a mutex guards it until the pipeline stops.
 */
#include "companions/engine/network/call/arrival_times.h"
#include "companions/engine/network/call/tracks.h"
#include "tests/support/wait.h"

#include <array>
#include <mutex>

#include <gst/app/gstappsrc.h>
#include <gtest/gtest.h>

namespace orva::call {
namespace {

TEST(ArrivalTimes, BelieveADelayOnlyWhenItLasts) {
  constexpr int64_t Millisecond = 1'000'000, Way = 10 * Millisecond, Most = 75 * Millisecond, Long = 300 * Millisecond;
  constexpr int Stall = 100, EndOfStall = 110, LongerWay = 200, Believed = 301, OtherClock = 400, End = 450;
  ArrivalTimes times(8000, Most);
  for (int packet = 0; packet < End; ++packet) {
    const int64_t sent = (1000 + packet * 20) * Millisecond;
    const bool isLate = (packet >= Stall && packet < EndOfStall) || packet >= LongerWay;
    const int64_t arrival = sent + Way + packet % 3 * Millisecond + (isLate ? Long : 0);
    // The RTP time starts below zero and so wraps around at packet 32. From packet 400 on it is
    // 125 s ahead, as if from another clock. Neither may disturb the result.
    const uint32_t rtpTime = uint32_t(packet * 160) - 5000 + (packet >= OtherClock ? 1'000'000 : 0);
    // Packet 100 is sent at 3000 ms and arrives at 3311 ms, but counts as only 75 ms later than
    // the shortest way allows: 3085 ms.
    const bool isLimited = isLate && packet < Believed;
    if (packet < LongerWay || packet >= Believed) {
      EXPECT_EQ(times.TimeOf(rtpTime, arrival), isLimited ? sent + Way + Most : arrival) << packet;
    } else {
      // The test leaves open how the limit gives way while the longer delay is not yet believed,
      // so it sets just a lower bound.
      EXPECT_GE(times.TimeOf(rtpTime, arrival), sent + Way + Most) << packet;
    }
  }
}

// Ten packets come later than the buffer waits.
TEST(JitterBuffers, KeepTheirClockWhenPacketsComeLate) {
  constexpr int Packets = 200, FirstLate = 100, EndOfLate = 110, Samples = 160;
  constexpr GstClockTime Period = 20 * GST_MSECOND, Delay = 300 * GST_MSECOND;
  ASSERT_TRUE(StartGStreamer({"rtpbin", "appsrc"}));
  std::mutex lock; // guards the times
  std::vector<GstClockTime> times;
  Pipeline pipeline;
  GstElement *const source = pipeline.Add("appsrc"), *const session = pipeline.Add("rtpbin");
  PrepareJitterBuffers(session);
  const CapsRef caps = MakeRtpCaps(*FindCodec("PCMU"), 0);
  g_object_set(source, "caps", caps.get(), "format", GST_FORMAT_TIME, nullptr);
  OnSignal<GstCaps*(GstElement*, guint, guint)>(session, "request-pt-map",
                                                [&](GstElement*, guint, guint) { return gst_caps_ref(caps.get()); });
  OnSignal<void(GstElement*, GstPad*)>(session, "pad-added", [&](GstElement*, GstPad* pad) {
    // The signal also reports the sink pad that the linking below requests.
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
    GST_WRITE_UINT32_BE(&bytes[4], packet * Samples);
    gst_buffer_fill(model.get(), 0, bytes.data(), bytes.size());
    const bool isLate = packet >= FirstLate && packet < EndOfLate;
    GST_BUFFER_PTS(model.get()) = GST_BUFFER_DTS(model.get()) = start + packet * Period + (isLate ? Delay : 0);
    ASSERT_EQ(gst_app_src_push_buffer(GST_APP_SRC(source), gst_buffer_copy_deep(model.get())), GST_FLOW_OK);
  }
  EXPECT_TRUE(test::WaitUntil([&] {
    const std::lock_guard guard(lock);
    return times.size() == Packets;
  }));
  pipeline.Stop();
  // Packet 100 goes in with a time 2300 ms after the start, and has to come out within 5 ms of
  // 2000 ms.
  for (size_t packet = 0; packet < times.size(); ++packet)
    EXPECT_NEAR(double(times[packet] - start) / GST_MSECOND, double(packet * Period) / GST_MSECOND, 5) << packet;
}

} // namespace
} // namespace orva::call
