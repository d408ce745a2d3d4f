/*
 * Wraps a GStreamer pipeline that runs on a monotonic clock and whose sinks don't wait for it. The
 * constructor sets up error handling, the clock and the sink settings before any element is added,
 * so that these apply to all that come later, nested ones included. The free functions tune an
 * rtpbin; PrepareJitterBuffers also puts a probe before each new jitter buffer, which rewrites
 * packet times through ArrivalTimes. It must be called before the first packet, as it only reaches
 * buffers made afterwards.
 */
#include "companions/engine/network/call/pipeline.h"

#include "companions/engine/network/call/arrival_times.h"
#include "companions/log.h"
#include "companions/redact.h"

#include <optional>

#include <gst/base/gstbasesink.h>
#include <gst/rtp/gstrtpbuffer.h>

namespace orva::call {
namespace {

void LogError(GstMessage* message) {
  GError* error = nullptr;
  gst_message_parse_error(message, &error, nullptr);
  CompanionLog("[CALL] %s failed: %s", GST_MESSAGE_SRC_NAME(message), RedactUrls(OwnedError(error)->message).c_str());
}

// Nobody reads the bus, so nothing may stay on it.
void HandleMessages(GstElement* pipeline, std::function<void()> onError) {
  using Handler = Closure<GstBusSyncReply(GstBus*, GstMessage*)>;
  const auto handle = [onError = std::move(onError)](GstBus*, GstMessage* message) {
    if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR) {
      LogError(message);
      // This runs on the thread that posted the message, often a streaming thread.
      if (onError) onError();
    }
    // A sync handler that returns GST_BUS_DROP has to release the message itself.
    gst_message_unref(message);
    return GST_BUS_DROP;
  };
  const Ref<GstBus> bus(gst_element_get_bus(pipeline));
  gst_bus_set_sync_handler(bus.get(), Handler::Call, Handler::New(handle), Handler::Delete);
}

// The pipeline gets a clock of its own, since the host may change the type of the shared system clock.
void UseSteadyClock(GstElement* pipeline) {
  const Ref<GstClock> clock(GST_CLOCK(
      gst_object_ref_sink(g_object_new(GST_TYPE_SYSTEM_CLOCK, "clock-type", GST_CLOCK_TYPE_MONOTONIC, nullptr))));
  gst_pipeline_use_clock(GST_PIPELINE(pipeline), clock.get());
  // Without a start time the pipeline doesn't choose a base time when it starts to play. So the 0
  // below stands, and running time equals the clock's own time.
  gst_element_set_start_time(pipeline, GST_CLOCK_TIME_NONE);
  gst_element_set_base_time(pipeline, 0);
}

// Sinks hand on each buffer as it comes, don't hold up the change of state until they have one,
// and don't keep the last one.
void NeverWait(GstBin*, GstBin*, GstElement* element) {
  if (GST_IS_BASE_SINK(element))
    g_object_set(element, "sync", false, "async", false, "enable-last-sample", false, nullptr);
  else if (IsMadeBy(element, "clocksync"))
    g_object_set(element, "sync", false, nullptr);
}

// Returns nothing while the packet's clock rate is not known.
std::optional<ArrivalTimes> MakeArrivalTimes(GstElement* jitterBuffer, GstBuffer* packet) {
  uint8_t payloadType = 0;
  // The second byte of an RTP header holds the marker in its top bit and the payload type below:
  // 0xE0 gives 0x60, which is 96.
  gst_buffer_extract(packet, 1, &payloadType, 1);
  GstCaps* caps = nullptr;
  g_signal_emit_by_name(jitterBuffer, "request-pt-map", guint(payloadType & 0x7F), &caps);
  const uint32_t clockRate = ClockRateIn(CapsRef(caps).get());
  guint longestWait = 0; // ms
  g_object_get(jitterBuffer, "latency", &longestWait, nullptr);
  if (!clockRate) return std::nullopt;
  // A quarter of the buffer's wait is left as a margin, so that a corrected packet still counts as
  // in time: a latency of 200 ms allows 150 ms.
  return ArrivalTimes(clockRate, longestWait * GST_MSECOND * 3 / 4);
}

// A repeated packet keeps its time, by which the buffer measures how long a repetition takes.
void CorrectArrivals(GstElement* jitterBuffer) {
  constexpr size_t RtpTimeOffset = 4;
  const auto correct = [jitterBuffer, times = std::optional<ArrivalTimes>()](GstPad*, GstPadProbeInfo* info) mutable {
    GstBuffer* packet = GST_PAD_PROBE_INFO_BUFFER(info);
    if (GST_BUFFER_FLAG_IS_SET(packet, GST_RTP_BUFFER_FLAG_RETRANSMISSION) || !GST_BUFFER_DTS_IS_VALID(packet))
      return GST_PAD_PROBE_OK;
    // The times live in the closure, one set for each jitter buffer. Until the clock rate is
    // known, packets pass unchanged and the next one tries again.
    if (!times && !(times = MakeArrivalTimes(jitterBuffer, packet))) return GST_PAD_PROBE_OK;
    uint8_t rtpTime[4] = {};
    gst_buffer_extract(packet, RtpTimeOffset, rtpTime, sizeof rtpTime);
    // The buffer may be shared, and then this makes a copy; info->data must follow it.
    info->data = packet = gst_buffer_make_writable(packet);
    GST_BUFFER_PTS(packet) = GST_BUFFER_DTS(packet) =
        GstClockTime(times->TimeOf(GST_READ_UINT32_BE(rtpTime), int64_t(GST_BUFFER_DTS(packet))));
    return GST_PAD_PROBE_OK;
  };
  AddProbe(Ref<GstPad>(gst_element_get_static_pad(jitterBuffer, "sink")).get(), GST_PAD_PROBE_TYPE_BUFFER, correct);
}

} // namespace

Pipeline::Pipeline(std::function<void()> onError)
    : pipeline(GST_ELEMENT(gst_object_ref_sink(gst_pipeline_new(nullptr)))) {
  HandleMessages(Element(), std::move(onError));
  UseSteadyClock(Element());
  OnSignal<void(GstBin*, GstBin*, GstElement*)>(Element(), "deep-element-added", NeverWait);
}

// The bin owns the element, so the caller gets a borrowed pointer. Returns null when the element
// can't be made or added.
GstElement* Pipeline::Add(const char* factory, const char* name) {
  GstElement* element = gst_element_factory_make(factory, name);
  if (element && gst_bin_add(GST_BIN(Element()), element)) return element;
  CompanionLog("[CALL] the GStreamer element %s is not installed", factory);
  return nullptr;
}

bool Pipeline::Play() {
  const CallbackFence fence;
  // The change may still be going on, so true only means that it hasn't failed at once. Later
  // errors come through onError.
  if (gst_element_set_state(Element(), GST_STATE_PLAYING) != GST_STATE_CHANGE_FAILURE) return true;
  CompanionLog("[CALL] the pipeline does not start");
  return false;
}

void Pipeline::Stop() {
  const CallbackFence fence;
  // This waits for the streaming threads to end, so it must not run on one of them, as onError
  // may.
  gst_element_set_state(Element(), GST_STATE_NULL);
}

// Returns 0 for null caps, for caps without a clock rate and for a negative one.
uint32_t ClockRateIn(const GstCaps* caps) {
  gint rate = 0;
  if (caps) gst_structure_get_int(gst_caps_get_structure(caps, 0), "clock-rate", &rate);
  return uint32_t(std::max(rate, 0));
}

void ReportCaptureTimes(GstElement* rtpbin) { g_object_set(rtpbin, "rtcp-sync-send-time", FALSE, nullptr); }

// After an outage, they would ask for thousands of packets first, which takes seconds. After a pause of the sender's,
// they would take the next packet for lost, and drop it when it comes.
void PrepareJitterBuffers(GstElement* rtpbin) {
  constexpr guint LongestBridged = 3000; // ms
  OnSignal<void(GstElement*, GstElement*, guint, guint)>(
      rtpbin, "new-jitterbuffer", [](GstElement*, GstElement* buffer, guint, guint) {
        g_object_set(buffer, "max-dropout-time", LongestBridged, "rtx-next-seqnum", FALSE, nullptr);
        CorrectArrivals(buffer);
      });
}

void HastenFeedback(GstElement* rtpbin) {
  constexpr gdouble AssumedBitRate = 8'000'000;
  // RTP's usual least interval between reports is 5 seconds.
  constexpr guint64 ReportPeriod = 500 * GST_MSECOND;
  GObject* found = nullptr;
  g_signal_emit_by_name(rtpbin, "get-internal-session", 0u, &found);
  // When there is no session 0 yet, found stays null and nothing is set. Otherwise the reference
  // is released at the end.
  if (const Ref<GObject> session{found})
    g_object_set(found, "bandwidth", AssumedBitRate, "rtcp-min-interval", ReportPeriod, nullptr);
}

} // namespace orva::call
