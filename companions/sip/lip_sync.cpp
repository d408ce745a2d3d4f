/*
 * Delays the earlier of a call's two streams so that sound and picture match. Watch hooks into an
 * rtpbin and has TakeReport called with the synchronisation reports of its jitter buffer.
 * TakeReport works out how our time of a packet relates to the peer's clock, and Align compares
 * the two streams under the lock. Nothing moves until both have reported under the same CNAME.
 */
#include "companions/sip/lip_sync.h"

#include <algorithm>

#include <gst/rtp/gstrtcpbuffer.h>

namespace orva::sip {
namespace {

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

void LipSync::Watch(GstElement* rtpbin, bool isVideo) {
  const call::OwnedStructure description(
      gst_structure_new("application/x-rtp-source-sdes", "cname", G_TYPE_STRING, ownName.c_str(), nullptr));
  g_object_set(rtpbin, "sdes", description.get(), nullptr);
  call::OnSignal<void(GstElement*, GstElement*, guint, guint)>(
      rtpbin, "new-jitterbuffer", [this, isVideo](GstElement*, GstElement* buffer, guint, guint) {
        call::OnSignal<void(GstElement*, GstStructure*)>(
            buffer, "handle-sync",
            [this, isVideo](GstElement* from, GstStructure* report) { TakeReport(from, isVideo, report); });
      });
}

void LipSync::Forget(bool isVideo) {
  const std::lock_guard guard(lock);
  // A stream left here would keep its reference to the jitter buffer, and later reports of the
  // other stream would still be aligned with it.
  streams[isVideo].reset();
}

void LipSync::TakeReport(GstElement* jitterBuffer, bool isVideo, const GstStructure* report) {
  guint64 firstRtpTime = 0, firstTime = 0, rtpTime = 0, peerTime = 0;
  guint clockRate = 0;
  GstBuffer* compound = nullptr;
  if (!gst_structure_get(report, "base-rtptime", G_TYPE_UINT64, &firstRtpTime, "base-time", G_TYPE_UINT64, &firstTime,
                         "clock-rate", G_TYPE_UINT, &clockRate, "sr-ext-rtptime", G_TYPE_UINT64, &rtpTime,
                         "sr-ntpnstime", G_TYPE_UINT64, &peerTime, "sr-buffer", GST_TYPE_BUFFER, &compound, nullptr))
    return;
  const std::string name = NameIn(call::BufferRef(compound).get());
  if (!peerTime || !clockRate || rtpTime == GST_CLOCK_TIME_NONE || rtpTime < firstRtpTime) return;
  // At a clock rate of 90000, a report 180000 ticks after the base is 2 s after firstTime. The
  // check above keeps the unsigned difference from wrapping.
  const guint64 ourTime = firstTime + gst_util_uint64_scale(rtpTime - firstRtpTime, GST_SECOND, clockRate);

  const std::lock_guard guard(lock);
  std::optional<Stream>& stream = streams[isVideo];
  if (!stream || stream->jitterBuffer.get() != jitterBuffer) stream.emplace(call::AddRef(jitterBuffer));
  stream->name = name;
  stream->toPeerClock = int64_t(peerTime - ourTime);
  Align();
}

// The stream that comes with less delay is moved to the other.
void LipSync::Align() {
  constexpr int64_t MostDelay = 3 * GST_SECOND, LeastChange = 4 * GST_MSECOND;
  if (!streams[0] || !streams[1] || streams[0]->name != streams[1]->name) return;
  // The smaller value belongs to the stream that arrives later. If what the peer captured at 10.00
  // s is at 2.00 s in our audio and at 2.08 s in our video, the values are 8.00 and 7.92, and the
  // audio is delayed by 80 ms.
  const int64_t latest = std::min(streams[0]->toPeerClock, streams[1]->toPeerClock);
  for (std::optional<Stream>& stream : streams) {
    const int64_t delay = stream->toPeerClock - latest;
    // Delays over 3 s and changes under 4 ms are skipped, and the offset set before stays in
    // force.
    if (delay > MostDelay || std::abs(delay - stream->delay) < LeastChange) continue;
    stream->delay = delay;
    g_object_set(stream->jitterBuffer.get(), "ts-offset", gint64(delay), nullptr);
  }
}

} // namespace orva::sip
