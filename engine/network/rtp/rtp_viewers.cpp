/*
 * Sends the chunks of an RtpPackager to single viewers, either inside their RTSP connection or as
 * UDP datagrams. Both kinds of viewer tell their backlog which tracks they have routes for, then
 * send each chunk to the route of its medium, with sender reports ahead of it when the schedule
 * says so. Raw routes get the payload without RTP headers, and no reports.
 */
#include "engine/network/rtp/rtp_viewers.h"

#include "companions/log.h"

namespace orva::network {
namespace {

constexpr int64_t FirstReportPeriod = TicksPerSecond / 10, ReportPeriod = 3 * TicksPerSecond;

// A medium is a track, or the only one is a transport stream of all tracks.
uint32_t TrackMask(const RtpFeed& feed, const RtpRoutes& routes) {
  uint32_t mask = 0;
  // With one source, all tracks travel in it, so every bit is set. Otherwise medium 2 sets bit 2,
  // which limits media to numbers below 32.
  for (const auto& [medium, route] : routes.media) mask |= feed.packager.Sources().size() == 1 ? ~0u : 1u << medium;
  return mask;
}

} // namespace

// The first call is due at once. From a tenth of a second, the gap doubles to 0.2, 0.4, 0.8 and
// 1.6 seconds, then stays at 3, so new players can synchronize early.
bool ReportSchedule::TakeDue(int64_t time) {
  if (last && time - *last < period) return false;
  period = std::clamp(2 * period, FirstReportPeriod, ReportPeriod);
  last = time;
  return true;
}

InterleavedViewer::InterleavedViewer(RtpFeed& feed, net::TcpConnection& connection, RtpRoutes routes)
    : SocketViewer(feed.fanOut), packager(feed.packager), connection(connection), routes(std::move(routes)) {
  // The parameter hides the member and has been moved from, hence `this`.
  backlog.SetTracks(TrackMask(feed, this->routes));
  connection.LimitKernelBacklog();
}

void InterleavedViewer::Write(const SharedChunk& chunk) {
  own.clear();
  if (!routes.isRaw && schedule.TakeDue(chunk->time))
    for (const auto& [medium, route] : routes.media)
      if (route.reports != route.data)
        AppendFrame(own, uint8_t(route.reports), packager.SenderReport(medium, chunk->time));
  // Nearly all players choose the channels that the chunk has.
  const uint16_t channel = routes.media.at(MediumOf(*chunk)).data;
  // The chunk's bytes already name channel 2 * medium, so they can go out unchanged. For other
  // channels or raw routes, each packet is framed anew in `own`.
  const bool canShare = !routes.isRaw && channel == 2 * MediumOf(*chunk);
  for (std::string_view rest = chunk->bytes; !canShare && !rest.empty();)
    AppendFrame(own, uint8_t(channel), NextFramedPacket(rest).substr(routes.isRaw ? RtpHeaderBytes : 0));
  connection.Send(own);
  if (canShare) connection.Send(chunk->bytes, chunk);
}

std::optional<RtpSockets> RtpSockets::Open(net::EventLoop& loop, const std::string& address) {
  constexpr int Attempts = 100;
  for (int attempt = 0; attempt < Attempts; ++attempt) {
    auto first = net::UdpSocket::Open(loop, {address, 0});
    if (!first) return std::nullopt;
    // The partner differs in the lowest bit: 5000 goes with 5001, and 5001 with 5000. If it's
    // taken, another pair is tried. The swap puts the even port first, as is usual for RTP, with
    // RTCP on the odd one.
    auto second = net::UdpSocket::Open(loop, {address, uint16_t(first->Port() ^ 1)}, {.logsFailure = false});
    if (!second) continue;
    if (first->Port() % 2) std::swap(first, second);
    return RtpSockets{std::move(first), std::move(second)};
  }
  CompanionLog("[NETWORK] there is no free pair of UDP ports");
  return std::nullopt;
}

RtpUdpViewer::RtpUdpViewer(RtpFeed& feed, net::EventLoop& loop, const RtpSockets& sockets, std::string address,
                           RtpRoutes routes)
    : DatagramViewer(feed.fanOut, loop),
      packager(feed.packager),
      sockets(sockets),
      address(std::move(address)),
      routes(std::move(routes)) {
  backlog.SetTracks(TrackMask(feed, this->routes));
}

// The datagrams are views into the chunk, so they mustn't outlive it.
void RtpUdpViewer::Split(const Chunk& chunk, std::vector<std::string_view>& datagrams) {
  for (std::string_view rest = chunk.bytes; !rest.empty();)
    datagrams.push_back(NextFramedPacket(rest).substr(routes.isRaw ? RtpHeaderBytes : 0));
}

size_t RtpUdpViewer::Send(const Chunk& chunk, std::span<const std::string_view> datagrams, bool& isRefused) {
  if (!routes.isRaw && schedule.TakeDue(chunk.time))
    for (const auto& [medium, route] : routes.media)
      if (route.reports != route.data)
        sockets.reports->Send({address, route.reports}, packager.SenderReport(medium, chunk.time));
  // Only the data counts in the result; what happens to reports doesn't show in it.
  return sockets.data->Send({address, routes.media.at(MediumOf(chunk)).data}, datagrams, isRefused);
}

} // namespace orva::network
