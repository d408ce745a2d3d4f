#include "engine/network/call/lip_sync.h"

#include "engine/network/call/pipeline.h"
#include "engine/network/call/rtp_slips.h"

#include <optional>
#include <string>

#include <gst/rtp/gstrtcpbuffer.h>

namespace orva::call {
namespace {

// Returns 0 while it is not known.
uint32_t ClockRateOf(GstElement* jitterBuffer, GstBuffer* packet) {
  GstCaps* caps = nullptr;
  g_signal_emit_by_name(jitterBuffer, "request-pt-map", guint(RtpHeader(packet).payloadType), &caps);
  return ClockRateIn(CapsRef(caps).get());
}

// Takes over the packet, and returns it with this RTP time.
GstBuffer* WithTime(GstBuffer* packet, uint32_t time) {
  uint8_t bytes[sizeof time];
  GST_WRITE_UINT32_BE(bytes, time);
  packet = gst_buffer_make_writable(packet);
  gst_buffer_fill(packet, RtpHeader::TimeOffset, bytes, sizeof bytes);
  return packet;
}

// Returns the sender's CNAME, or nothing.
std::string NameIn(GstBuffer* compound) {
  std::string name;
  GstRTCPBuffer rtcp = GST_RTCP_BUFFER_INIT;
  if (!compound || !gst_rtcp_buffer_map(compound, GST_MAP_READ, &rtcp)) return name;
  GstRTCPPacket packet;
  for (bool more = gst_rtcp_buffer_get_first_packet(&rtcp, &packet); more && name.empty();
       more = gst_rtcp_packet_move_to_next(&packet)) {
    if (gst_rtcp_packet_get_type(&packet) != GST_RTCP_TYPE_SDES || !gst_rtcp_packet_sdes_first_item(&packet)) continue;
    GstRTCPSDESType type;
    guint8 length = 0, *text = nullptr;
    for (bool entry = gst_rtcp_packet_sdes_first_entry(&packet); entry && name.empty();
         entry = gst_rtcp_packet_sdes_next_entry(&packet))
      if (gst_rtcp_packet_sdes_get_entry(&packet, &type, &length, &text) && type == GST_RTCP_SDES_CNAME)
        name.assign(reinterpret_cast<const char*>(text), length);
  }
  gst_rtcp_buffer_unmap(&rtcp);
  return name;
}

} // namespace

void LipSync::Watch(GstElement* rtpbin) {
  g_object_set(rtpbin, "max-ts-offset", gint64(1), nullptr); // so that rtpbin doesn't synchronize the streams itself
  OnSignal<void(GstElement*, GstElement*, guint, guint)>(
      rtpbin, "new-jitterbuffer",
      [self = shared_from_this()](GstElement*, GstElement* buffer, guint, guint) { self->Add(buffer); });
}

void LipSync::Add(GstElement* jitterBuffer) {
  const auto self = shared_from_this();
  const std::shared_ptr<PeerTimes::Stream> stream = times.AddStream();
  OnSignal<void(GstElement*, GstStructure*)>(
      jitterBuffer, "handle-sync", [self, stream](GstElement*, GstStructure* report) {
        guint64 rtpTime = 0, peerTime = 0;
        GstBuffer* compound = nullptr;
        if (!gst_structure_get(report, "sr-ext-rtptime", G_TYPE_UINT64, &rtpTime, "sr-ntpnstime", G_TYPE_UINT64,
                               &peerTime, "sr-buffer", GST_TYPE_BUFFER, &compound, nullptr))
          return;
        const std::string name = NameIn(BufferRef(compound).get());
        if (peerTime && rtpTime != GST_CLOCK_TIME_NONE)
          self->times.TakeReport(*stream, uint32_t(rtpTime), int64_t(peerTime), name);
      });
  const auto watch = [&](const char* pad, std::function<PadProbe> probe) {
    AddProbe(Ref<GstPad>(gst_element_get_static_pad(jitterBuffer, pad)).get(), GST_PAD_PROBE_TYPE_BUFFER,
             std::move(probe));
  };
  watch("sink", [self, stream, jitterBuffer, clockRate = 0u, slips = std::optional<RtpSlips>()](
                    GstPad*, GstPadProbeInfo* info) mutable {
    GstBuffer* const packet = GST_PAD_PROBE_INFO_BUFFER(info);
    if (!GST_BUFFER_DTS_IS_VALID(packet)) return GST_PAD_PROBE_OK;
    if (!clockRate) clockRate = ClockRateOf(jitterBuffer, packet);
    if (!clockRate) return GST_PAD_PROBE_OK;
    if (!slips) slips.emplace(clockRate);
    const auto arrival = int64_t(GST_BUFFER_DTS(packet));
    const RtpHeader header(packet);
    const uint32_t time = slips->Correct(header, arrival);
    if (time != header.time) info->data = WithTime(packet, time);
    self->times.TakePacket(*stream, clockRate, time, arrival);
    return GST_PAD_PROBE_OK;
  });
  watch("src", [self, stream](GstPad*, GstPadProbeInfo* info) {
    GstBuffer* const packet = gst_buffer_make_writable(GST_PAD_PROBE_INFO_BUFFER(info));
    info->data = packet;
    if (const auto time = self->times.TimeOf(*stream, RtpHeader(packet).time))
      GST_BUFFER_PTS(packet) = GstClockTime(*time);
    return GST_PAD_PROBE_OK;
  });
}

} // namespace orva::call
