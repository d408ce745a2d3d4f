#include "companions/webrtc/quality_monitor.h"

#include <cmath>
#include <cstring>
#include <map>
#include <mutex>
#include <tuple>
#include <utility>

#include <gst/rtp/gstrtcpbuffer.h>

namespace orva::webrtc {
namespace {

// Returns the middle 32 bits of the NTP time, as report blocks have it: 65536 a second.
uint32_t ShortNtpTime() { return uint32_t(gst_rtcp_unix_to_ntp(uint64_t(g_get_real_time()) * GST_USECOND) >> 16); }

// Returns the estimate in a "goog-remb" message, in bit/s.
std::optional<uint32_t> ReadEstimate(GstRTCPPacket& packet) {
  constexpr guint16 LeastWords = 2;
  if (gst_rtcp_packet_fb_get_type(&packet) != GST_RTCP_PSFB_TYPE_AFB ||
      gst_rtcp_packet_fb_get_fci_length(&packet) < LeastWords)
    return std::nullopt;
  const uint8_t* fields = gst_rtcp_packet_fb_get_fci(&packet);
  if (std::memcmp(fields, "REMB", 4)) return std::nullopt;
  const double estimate = std::ldexp((fields[5] & 3) << 16 | fields[6] << 8 | fields[7], fields[5] >> 2);
  return uint32_t(std::min<double>(estimate, UINT32_MAX));
}

} // namespace

struct QualityMonitor::Reports {
  static constexpr size_t MostSources = 4 * MostSessions;

  struct Report : NetworkQuality {
    // A peer with several sources of its own repeats a report for each, with the share that was lost since the one just
    // before. So the share is taken from the totals, over a second at least.
    void TakeTotals(uint32_t highest, int32_t lost, std::chrono::steady_clock::time_point now) {
      constexpr std::chrono::milliseconds Period{950};
      if (isFirst) std::tie(highestBefore, lostBefore, since, isFirst) = std::tuple(highest, lost, now, false);
      const int32_t sent = int32_t(highest - highestBefore);
      if (now - since < Period || sent <= 0) return;
      lossPercent = uint32_t(std::clamp<int64_t>((int64_t(lost - lostBefore) * 100 + sent / 2) / sent, 0, 100));
      std::tie(highestBefore, lostBefore, since) = std::tuple(highest, lost, now);
    }

    uint32_t lastSenderReport = 0; // of ours, that has reached the peer
    bool isFirst = true;
    uint32_t highestBefore = 0;
    int32_t lostBefore = 0;
    std::chrono::steady_clock::time_point since;
  };

  void Take(GstBuffer* compound) {
    GstRTCPBuffer rtcp = GST_RTCP_BUFFER_INIT;
    if (!gst_rtcp_buffer_map(compound, GST_MAP_READ, &rtcp)) return;
    const std::lock_guard guard(lock);
    GstRTCPPacket packet;
    for (bool more = gst_rtcp_buffer_get_first_packet(&rtcp, &packet); more;
         more = gst_rtcp_packet_move_to_next(&packet)) {
      const GstRTCPType type = gst_rtcp_packet_get_type(&packet);
      if (type == GST_RTCP_TYPE_SR || type == GST_RTCP_TYPE_RR) TakeBlocks(packet);
      if (type == GST_RTCP_TYPE_PSFB) estimate = ReadEstimate(packet).value_or(estimate);
    }
    gst_rtcp_buffer_unmap(&rtcp);
  }

  void TakeBlocks(GstRTCPPacket& packet) {
    const auto now = std::chrono::steady_clock::now();
    for (guint index = 0; index < gst_rtcp_packet_get_rb_count(&packet); ++index) {
      guint32 ssrc = 0, lastSenderReport = 0, delay = 0, highest = 0;
      guint8 lostOf256 = 0;
      gint32 lost = 0;
      gst_rtcp_packet_get_rb(&packet, index, &ssrc, &lostOf256, &lost, &highest, nullptr, &lastSenderReport, &delay);
      if (bySource.size() >= MostSources && !bySource.contains(ssrc)) continue;
      Report& quality = bySource[ssrc];
      quality.TakeTotals(highest, lost, now);
      const int64_t roundTrip = int32_t(ShortNtpTime() - lastSenderReport - delay);
      if (lastSenderReport) quality.roundTripMilliseconds = uint32_t(std::max<int64_t>(roundTrip, 0) * 1000 >> 16);
      if (std::exchange(quality.lastSenderReport, lastSenderReport) != lastSenderReport) ++acknowledgements;
    }
  }

  std::mutex lock; // guards the rest against the receiving thread
  std::map<uint32_t, Report> bySource;
  uint32_t estimate = 0;
  uint64_t acknowledgements = 0;
};

QualityMonitor::QualityMonitor(GObject* rtpSession) : reports(std::make_shared<Reports>()) {
  if (!rtpSession) return;
  call::OnSignal<void(GObject*, GstBuffer*)>(rtpSession, "on-receiving-rtcp",
                                             [reports = reports](GObject*, GstBuffer* rtcp) { reports->Take(rtcp); });
}

std::optional<NetworkQuality> QualityMonitor::Read(const Description& local, uint64_t videoBytesSent) {
  const auto now = std::chrono::steady_clock::now();
  const std::chrono::duration<double> elapsed = now - std::exchange(lastTime, now);
  const uint64_t bytes = videoBytesSent - std::exchange(lastBytes, videoBytesSent);
  if (!bytes) return std::nullopt;
  const auto sentRate = uint32_t(std::min<double>(8.0 * double(bytes) / elapsed.count(), UINT32_MAX));

  std::optional<NetworkQuality> worst;
  const std::lock_guard guard(reports->lock);
  for (const Section& section : local.sections) {
    const auto report = reports->bySource.find(section.ssrc.value_or(0));
    if (section.kind != MediaKind::Video || report == reports->bySource.end()) continue;
    if (!worst) worst = {.bitRate = reports->estimate ? reports->estimate : sentRate};
    worst->lossPercent = std::max(worst->lossPercent, report->second.lossPercent);
    worst->roundTripMilliseconds = std::max(worst->roundTripMilliseconds, report->second.roundTripMilliseconds);
  }
  return worst;
}

uint64_t QualityMonitor::Acknowledgements() const {
  const std::lock_guard guard(reports->lock);
  return reports->acknowledgements;
}

} // namespace orva::webrtc
