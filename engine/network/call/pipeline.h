// Every call has one GStreamer pipeline. Its running time is the steady clock, as the times of MediaPackets are, and no
// element in it waits for the clock: a packet leaves when it is pushed. Its bus needs no main loop.
#pragma once

#include "engine/network/call/gstreamer.h"

namespace orva::call {

// Whether this factory makes elements of its kind. Factories have public names, and types have not.
inline bool IsMadeBy(GstElement* element, const char* factory) {
  GstElementFactory* const own = gst_element_get_factory(element);
  return own && g_str_equal(GST_OBJECT_NAME(own), factory);
}

// StartGStreamer must have succeeded before a pipeline is made. None of a pipeline's own streaming threads may stop or
// destroy it.
class Pipeline {
 public:
  // An element's error is logged, then `onError` is called on whichever thread met it.
  explicit Pipeline(std::function<void()> onError = {});
  ~Pipeline() { Stop(); }

  // The element belongs to the pipeline. Null, with a log line, means that it is not installed. An element that is
  // added after Play needs gst_element_sync_state_with_parent.
  GstElement* Add(const char* factory, const char* name = nullptr);
  bool Play(); // false with a log line
  void Stop(); // joins the streaming threads

  GstElement* Element() const { return pipeline.get(); }

 private:
  Ref<GstElement> pipeline;
};

uint32_t ClockRateIn(const GstCaps* caps); // 0 when they don't tell
// Makes an rtpbin fit for pauses and outages. Its sender reports then state when the media were captured, and not when
// they are sent, so that a peer plays them in sync however late we get them. Call this before the first packet.
void PrepareRtpBin(GstElement* rtpbin);
// Sends NACK and PLI at once. RTCP gets a share of the measured bandwidth, with which they would wait for up to a
// second.
void HastenFeedback(GstElement* rtpbin);

// How long the jitter buffer waits for a lost packet of video that may be sent again, in ms. Packets that come in order
// do not wait.
inline constexpr guint LongestWaitForVideoPacket = 400;

} // namespace orva::call
