#include "engine/network/call/pipeline.h"

#include "companions/log.h"
#include "companions/redact.h"

#include <gst/base/gstbasesink.h>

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
      if (onError) onError();
    }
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
  gst_element_set_start_time(pipeline, GST_CLOCK_TIME_NONE);
  gst_element_set_base_time(pipeline, 0);
}

void NeverWait(GstBin*, GstBin*, GstElement* element) {
  if (GST_IS_BASE_SINK(element))
    g_object_set(element, "sync", false, "async", false, "enable-last-sample", false, nullptr);
  else if (IsMadeBy(element, "clocksync"))
    g_object_set(element, "sync", false, nullptr);
}

} // namespace

Pipeline::Pipeline(std::function<void()> onError)
    : pipeline(GST_ELEMENT(gst_object_ref_sink(gst_pipeline_new(nullptr)))) {
  HandleMessages(Element(), std::move(onError));
  UseSteadyClock(Element());
  OnSignal<void(GstBin*, GstBin*, GstElement*)>(Element(), "deep-element-added", NeverWait);
}

GstElement* Pipeline::Add(const char* factory, const char* name) {
  GstElement* element = gst_element_factory_make(factory, name);
  if (element && gst_bin_add(GST_BIN(Element()), element)) return element;
  CompanionLog("[CALL] the GStreamer element %s is not installed", factory);
  return nullptr;
}

bool Pipeline::Play() {
  const CallbackFence fence;
  if (gst_element_set_state(Element(), GST_STATE_PLAYING) != GST_STATE_CHANGE_FAILURE) return true;
  CompanionLog("[CALL] the pipeline does not start");
  return false;
}

void Pipeline::Stop() {
  const CallbackFence fence;
  gst_element_set_state(Element(), GST_STATE_NULL);
}

uint32_t ClockRateIn(const GstCaps* caps) {
  gint rate = 0;
  if (caps) gst_structure_get_int(gst_caps_get_structure(caps, 0), "clock-rate", &rate);
  return uint32_t(std::max(rate, 0));
}

// Changes three things that jitter buffers do by default. After an outage they ask for thousands of lost packets, which
// takes seconds. After a pause of the sender they take the next packet for lost, and drop it when it comes. And they
// hold the first packets back for their whole latency, although these come in order.
void PrepareRtpBin(GstElement* rtpbin) {
  constexpr guint LongestBridged = 3000; // ms
  constexpr guint PacketsInOrder = 3;
  g_object_set(rtpbin, "rtcp-sync-send-time", FALSE, nullptr);
  OnSignal<void(GstElement*, GstElement*, guint, guint)>(
      rtpbin, "new-jitterbuffer", [](GstElement*, GstElement* buffer, guint, guint) {
        g_object_set(buffer, "max-dropout-time", LongestBridged, "rtx-next-seqnum", FALSE, "faststart-min-packets",
                     PacketsInOrder, nullptr);
      });
}

void HastenFeedback(GstElement* rtpbin) {
  constexpr gdouble AssumedBitRate = 8'000'000;
  constexpr guint64 ReportPeriod = 500 * GST_MSECOND;
  GObject* found = nullptr;
  g_signal_emit_by_name(rtpbin, "get-internal-session", 0u, &found);
  if (const Ref<GObject> session{found})
    g_object_set(found, "bandwidth", AssumedBitRate, "rtcp-min-interval", ReportPeriod, nullptr);
}

} // namespace orva::call
