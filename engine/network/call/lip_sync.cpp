/*
 * Replaces the times of a call's packets on both sides of each jitter buffer that an rtpbin
 * creates. Packets that enter a buffer, and the sender reports it announces, feed one PeerTimes
 * that all streams share; packets that leave get their PTS from it. The signal comes only for new
 * buffers, so watching has to begin before they exist. The handlers hold the LipSync and the
 * stream, which therefore live as long as the connections and probes.
 */
#include "engine/network/call/lip_sync.h"

#include "engine/network/call/pipeline.h"
#include "engine/network/call/rtp_header.h"

#include <algorithm>
#include <optional>
#include <utility>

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
  // This copies a buffer that others share, so the caller must go on with the returned pointer and
  // forget its own.
  packet = gst_buffer_make_writable(packet);
  gst_buffer_fill(packet, RtpHeader::TimeOffset, bytes, sizeof bytes);
  return packet;
}

} // namespace

void LipSync::Watch(GstElement* rtpbin) {
  g_object_set(rtpbin, "max-ts-offset", gint64(1), nullptr); // so that rtpbin doesn't synchronize the streams itself
  OnSignal<void(GstElement*, GstElement*, guint, guint)>(
      rtpbin, "new-jitterbuffer",
      [self = shared_from_this()](GstElement*, GstElement* buffer, guint, guint) { self->Add(buffer); });
}

void LipSync::Add(GstElement* jitterBuffer) {
  constexpr int64_t NanosecondsPerTick = GST_SECOND / TicksPerSecond;
  constexpr uint32_t VideoClockRate = 90000; // of all video that calls have, and of no audio
  const auto self = shared_from_this();
  const std::shared_ptr<network::PeerTimes::Stream> stream = times.AddStream();
  OnSignal<void(GstElement*, GstStructure*)>(
      jitterBuffer, "handle-sync", [self, stream](GstElement*, GstStructure* report) {
        guint64 rtpTime = 0, peerTime = 0;
        // The extended RTP time is cut to the 32 bits that packets carry. The peer's time goes
        // from nanoseconds to ticks of 100, so 2,000,000 becomes 20,000.
        if (gst_structure_get(report, "sr-ext-rtptime", G_TYPE_UINT64, &rtpTime, "sr-ntpnstime", G_TYPE_UINT64,
                              &peerTime, nullptr) &&
            peerTime && rtpTime != GST_CLOCK_TIME_NONE)
          self->times.TakeReport(*stream, uint32_t(rtpTime), int64_t(peerTime) / NanosecondsPerTick);
      });
  const auto watch = [&](const char* pad, std::function<PadProbe> probe) {
    AddProbe(Ref<GstPad>(gst_element_get_static_pad(jitterBuffer, pad)).get(), GST_PAD_PROBE_TYPE_BUFFER,
             std::move(probe));
  };
  // The clock rate is asked for until it is known, and then kept in the closure. The buffer is
  // captured without a reference, because one held by a probe on its own pad would keep it alive.
  watch("sink", [self, stream, jitterBuffer, clockRate = 0u](GstPad*, GstPadProbeInfo* info) mutable {
    GstBuffer* const packet = GST_PAD_PROBE_INFO_BUFFER(info);
    if (!GST_BUFFER_DTS_IS_VALID(packet)) return GST_PAD_PROBE_OK;
    if (!clockRate) clockRate = ClockRateOf(jitterBuffer, packet);
    if (!clockRate) return GST_PAD_PROBE_OK;
    const RtpHeader header(packet);
    const uint32_t time =
        self->times.TakePacket(*stream, {header.sequenceNumber, header.time, clockRate, clockRate != VideoClockRate},
                               int64_t(GST_BUFFER_DTS(packet)) / NanosecondsPerTick);
    if (time != header.time) info->data = WithTime(packet, time);
    return GST_PAD_PROBE_OK;
  });
  watch("src",
        [self, stream, last = std::optional<uint32_t>(), time = int64_t()](GstPad*, GstPadProbeInfo* info) mutable {
          GstBuffer* const packet = gst_buffer_make_writable(GST_PAD_PROBE_INFO_BUFFER(info));
          info->data = packet;
          const uint32_t rtpTime = RtpHeader(packet).time;
          // The packets of a frame share its time.
          const auto arrival = int64_t(GST_BUFFER_DTS_OR_PTS(packet)) / NanosecondsPerTick;
          // Only the first packet of a run asks for a stamp: RTP times 9000, 9000 and 12000 make
          // two calls. As `last` starts empty, a first time of 0 is stamped too.
          if (std::exchange(last, rtpTime) != rtpTime) time = self->times.Stamp(*stream, rtpTime, arrival);
          // GstClockTime is unsigned, so a negative time would wrap to a huge one.
          GST_BUFFER_PTS(packet) = GstClockTime(std::max<int64_t>(time, 0)) * NanosecondsPerTick;
          return GST_PAD_PROBE_OK;
        });
}

} // namespace orva::call
