#include "companions/webrtc/path_estimate.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include <gst/rtp/gstrtcpbuffer.h>

namespace orva::webrtc {
namespace {

using namespace std::chrono_literals;
using Seconds = std::chrono::duration<double>;

constexpr auto Period = 500ms;
constexpr double VideoClockRate = 90000;
constexpr size_t MostSources = 64, FixedWords = 2; // of a message

} // namespace

void PathEstimate::TakeRepeated(size_t more, Time now) {
  const std::lock_guard guard(lock);
  Count(more, now);
}

void PathEstimate::Count(size_t more, Time now) {
  if (now - start >= Period) {
    if (now - start < 2 * Period)
      Conclude(Seconds(now - start).count());
    else
      sources.clear(); // after a pause, or an outage, which says nothing about the path
    start = now;
    bytes = packets = lost = 0;
    isQueueKnown = false;
  }
  bytes += double(more);
}

void PathEstimate::Take(const Packet& packet, Time now) {
  const std::lock_guard guard(lock);
  if (sources.size() >= MostSources && !sources.contains(packet.source)) return;
  Count(packet.bytes, now);
  const auto [place, isNew] = sources.try_emplace(packet.source);
  Source& source = place->second;
  if (isNew) {
    source.rtpTime = packet.rtpTime - 1;
    source.sequenceNumber = uint16_t(packet.sequenceNumber - 1);
    source.least = source.leastBefore = INFINITY;
  }
  ++packets;
  const int16_t steps = int16_t(packet.sequenceNumber - source.sequenceNumber);
  lost += steps - 1 > 0 ? steps - 1 : steps < 0 ? -1 : 0; // one that comes late had been counted
  if (steps > 0) source.sequenceNumber = packet.sequenceNumber;

  // Only the first packet of a frame shows the queue, since the others wait behind it.
  const int32_t ticks = int32_t(packet.rtpTime - source.rtpTime);
  if (ticks <= 0) return;
  source.rtpTime = packet.rtpTime;
  source.mediaTime += ticks / VideoClockRate;
  constexpr auto Memory = 10s; // clocks drift, and paths change
  const double delay = Seconds(now.time_since_epoch()).count() - source.mediaTime;
  if (now - source.leastSince > Memory) {
    source.leastBefore = source.least;
    source.least = delay;
    source.leastSince = now;
  }
  source.least = std::min(source.least, delay);
  const double queue = delay - std::min(source.least, source.leastBefore);
  shortestQueue = isQueueKnown ? std::min(shortestQueue, queue) : queue;
  isQueueKnown = true;
}

// A queue that never empties during a whole period is no burst: more is sent than the path carries.
void PathEstimate::Conclude(double seconds) {
  constexpr double LongestQueue = 0.08, MostLoss = 0.1, Headroom = 1.5, Growth = 0.1; // a second
  constexpr double LeastStart = 50e3, UsualRate = 1.5e6;                              // bit/s
  const double rate = bytes * 8 / seconds, share = std::max(lost, 0.) / std::max(packets + lost, 1.);
  const bool hasQueue = isQueueKnown && shortestQueue > LongestQueue;
  if (!hasQueue) cuts = 0;
  if (hasQueue || share > MostLoss)
    Cut(rate);
  else if (std::isinf(estimate))
    estimate = std::max(LeastStart, Headroom * rate);
  else if (!hasShownLimit && rate < estimate / 2) // a dark camera or a still screen, which would never try for more
    estimate = std::min(Headroom * estimate, std::max(estimate, UsualRate));
  else if (estimate < std::max(Headroom * rate, UsualRate)) // what was not tried is not known
    estimate = std::max(rate, estimate * (1 + Growth * seconds));
}

// The peer takes a while to send less, and what waits already still has to pass. Then the queue gets shorter, unless
// the way itself has become longer: a VPN has been switched on, or a phone has moved to another cell.
void PathEstimate::Cut(double rate) {
  constexpr double Share = 0.85, Tolerance = 1.1, Noise = 0.02; // seconds
  const double vainCuts = 3 + 2 * shortestQueue / Seconds(Period).count();
  hasShownLimit = true;
  const bool isShrinking = cuts && shortestQueue < queueBefore - Noise;
  queueBefore = shortestQueue;
  if (isShrinking) cuts = 1;
  if (isShrinking || rate > Tolerance * estimate) return;
  estimate = Share * rate;
  if (++cuts < vainCuts) return;
  cuts = 0;
  sources.clear();
}

uint32_t PathEstimate::BitRate() const {
  const std::lock_guard guard(lock);
  return uint32_t(std::min<double>(estimate, UINT32_MAX));
}

void PathEstimate::Report(std::shared_ptr<PathEstimate> estimate, GObject* rtpSession) {
  if (!rtpSession) return;
  call::OnSignal<gboolean(GObject*, GstBuffer*, gboolean)>(rtpSession, "on-sending-rtcp",
                                                           [estimate](GObject*, GstBuffer* rtcp, gboolean) {
                                                             estimate->AddTo(rtcp);
                                                             return FALSE;
                                                           });
}

void PathEstimate::AddTo(GstBuffer* compound) {
  const std::lock_guard guard(lock);
  const Time now = std::chrono::steady_clock::now();
  if (std::isinf(estimate) || now - reported < Period) return;
  constexpr size_t SenderOffset = 4; // in any RTCP packet
  uint8_t sender[4] = {};
  gst_buffer_extract(compound, SenderOffset, sender, sizeof sender);
  GstRTCPBuffer rtcp = GST_RTCP_BUFFER_INIT;
  if (!gst_rtcp_buffer_map(compound, GST_MAP_READWRITE, &rtcp)) return;
  GstRTCPPacket packet;
  if (gst_rtcp_buffer_add_packet(&rtcp, GST_RTCP_TYPE_PSFB, &packet)) {
    gst_rtcp_packet_fb_set_type(&packet, GST_RTCP_PSFB_TYPE_AFB);
    gst_rtcp_packet_fb_set_sender_ssrc(&packet, GST_READ_UINT32_BE(sender));
    gst_rtcp_packet_fb_set_media_ssrc(&packet, 0);
    if (gst_rtcp_packet_fb_set_fci_length(&packet, guint16(FixedWords + sources.size()))) {
      Write(gst_rtcp_packet_fb_get_fci(&packet));
      reported = now;
    } else {
      gst_rtcp_packet_remove(&packet);
    }
  }
  gst_rtcp_buffer_unmap(&rtcp);
}

// The bit rate is a mantissa of 18 bits with an exponent of 6. The sources that it is about follow.
void PathEstimate::Write(uint8_t* message) const {
  uint32_t exponent = 0, mantissa = uint32_t(std::min<double>(estimate, UINT32_MAX));
  for (; mantissa >> 18; mantissa >>= 1) ++exponent;
  std::memcpy(message, "REMB", 4);
  GST_WRITE_UINT32_BE(message + 4, uint32_t(sources.size()) << 24 | exponent << 18 | mantissa);
  message += 4 * FixedWords;
  for (const auto& [number, source] : sources) {
    GST_WRITE_UINT32_BE(message, number);
    message += 4;
  }
}

} // namespace orva::webrtc
