/*
 * Sends 300 RTP packets of PCMU audio through an rtpbin that LipSync watches, and checks the times
 * of the buffers that come out. Each packet lasts 20 ms, and buffer n must be timed 20 ms times n
 * after the start, whatever its arrival or RTP time said. The probe on the output pad collects the
 * times under a lock while the test thread pushes packets and waits for the full count. LipSync
 * has to watch the rtpbin before the pipeline plays.
 */
#include "engine/network/call/lip_sync.h"
#include "engine/network/call/tracks.h"
#include "tests/support/wait.h"

#include <array>
#include <mutex>

#include <gst/app/gstappsrc.h>
#include <gtest/gtest.h>

namespace orva::call {
namespace {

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
  const CapsRef caps = MakeRtpCaps(*FindRtpCodec("PCMU"), 0);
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
    // At 8000 Hz, 160 samples are one period of 20 ms, and the addition for packet 250 is three
    // seconds.
    GST_WRITE_UINT32_BE(&bytes[4], packet * Samples + (packet == Wrong ? 3 * 8000 : 0));
    gst_buffer_fill(model.get(), 0, bytes.data(), bytes.size());
    const bool isLate = packet >= FirstLate && packet < EndOfLate;
    // Packets 100 to 199 are all stamped with the arrival time of packet 200, four seconds after
    // the start, so packet 100 is two seconds late.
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
