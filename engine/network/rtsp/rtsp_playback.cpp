/*
 * Manages one RTSP session from SETUP to TEARDOWN. SetUp collects a route for each medium and
 * fixes the kind of transport; Play then makes a viewer from these routes, or joins the stream's
 * shared multicast viewer, and Pause releases it. Packets from the client come in through OnFrame
 * or OnDatagram and feed the back channel. The service's table of UDP peers points to playbacks,
 * so entries are made in SetUp and removed on destruction.
 */
#include "engine/network/rtsp/rtsp_playback.h"

#include "engine/network/rtp/sdp.h"

#include <utility>

namespace orva::network {
namespace {

using std::to_string;
using Kind = Transport::Kind;

std::string Text(RtpRoute route) { return to_string(route.data) + "-" + to_string(route.reports); }
std::string ControlLine(uint32_t medium) { return "a=control:trackID=" + to_string(medium) + "\r\n"; }

std::string DescribeTransportStream(const net::HttpRequest& request) {
  // Payload type 33 is an MPEG transport stream. Clients that name GStreamer are offered it in
  // RTP, others in plain datagrams.
  const bool needsRtp = request.Header("User-Agent").find("GStreamer") != std::string_view::npos;
  return std::string("m=video 0 ") + (needsRtp ? "RTP/AVP" : "udp") + " 33\r\na=rtpmap:33 MP2T/90000\r\n";
}

} // namespace

// Each medium has a pair of ports: from 5000 on, medium 1 gets 5002 for data and 5003 for reports.
RtpRoute RtspStream::MulticastRoute(uint32_t medium) const {
  return {uint16_t(multicastPort + 2 * medium), uint16_t(multicastPort + 2 * medium + 1)};
}

std::string RtspService::Describe(const RtspStream& stream, const net::HttpRequest& request,
                                  bool withBackChannel) const {
  std::string text = DescribeSession(request.local.address);
  for (uint32_t medium = 0; medium < stream.MediumCount(); ++medium) {
    text += isTransportStream ? DescribeTransportStream(request) : DescribeTrack(stream.fanOut.session.tracks[medium]);
    text += (withBackChannel ? "a=recvonly\r\n" : "") + ControlLine(medium);
  }
  // The back channel's control number follows that of the last medium, which is how SetUp
  // recognizes it.
  return withBackChannel ? text + BackChannel::Description + ControlLine(stream.MediumCount()) : text;
}

RtspPlayback::~RtspPlayback() {
  // The table holds plain pointers, so an entry left behind would lead a datagram to a destroyed
  // playback.
  std::erase_if(service.udpPeers, [this](const auto& peer) { return peer.second == this; });
}

// Returns the Transport field for the response, or an empty string for a refusal. The checks come
// before the first change, so the caller can try another transport on the same playback.
std::string RtspPlayback::SetUp(uint32_t medium, const Transport& transport) {
  const bool isBackChannel = medium == stream.MediumCount();
  if (transport.isRaw && (!service.isTransportStream || isBackChannel)) return "";
  if (transport.kind == Kind::Multicast && (!stream.multicastPort || isBackChannel)) return "";
  // A medium can be set up once, and all media must use the same kind of transport, since one
  // viewer sends them. The back channel may use another kind.
  if (isBackChannel ? backChannel.has_value() : routes.media.contains(medium) || (kind && kind != transport.kind))
    return "";

  // A client that names no channels or ports gets them by number: medium 1 has 2 and 3.
  const RtpRoute route = transport.kind == Kind::Multicast
                             ? stream.MulticastRoute(medium)
                             : transport.route.value_or(RtpRoute{uint16_t(2 * medium), uint16_t(2 * medium + 1)});
  if (isBackChannel) {
    backChannel.emplace(service.context.host, stream.fanOut.session.number, service.talkers++);
    backTransport = transport;
    // The route is stored even if the client named none, because OnFrame and OnDatagram read it
    // without a check.
    backTransport.route = route;
  } else {
    kind = transport.kind;
    routes.media[medium] = route;
    routes.isRaw = transport.isRaw;
  }

  if (transport.kind == Kind::Interleaved) return transport.protocol + ";unicast;interleaved=" + Text(route);
  if (transport.kind == Kind::Multicast)
    return transport.protocol + ";multicast;destination=" + service.context.settings.location + ";port=" + Text(route) +
           ";ttl=" + to_string(MulticastTimeToLive);
  // Both ports are entered, so that datagrams from either can be assigned to this playback.
  for (const uint16_t port : {route.data, route.reports})
    service.udpPeers.emplace(net::Endpoint{connection.Remote().address, port}.Text(), this);
  return transport.protocol + ";unicast;client_port=" + Text(route) +
         ";server_port=" + Text({service.sockets.data->Port(), service.sockets.reports->Port()});
}

std::string RtspPlayback::RtpInfo(const std::string& baseUrl) const {
  // Someone who joins a running multicast doesn't get the cached packets, so the start time must
  // not be that of the cache. Play has to make the same choice afterwards.
  const bool joinsOthers = kind == Kind::Multicast && !stream.multicast.expired();
  const int64_t time = stream.fanOut.StartTime(/*fromCache=*/!joinsOthers);
  std::string info;
  for (const auto& [medium, route] : routes.media)
    info += (info.empty() ? "url=" : ",url=") + baseUrl + "trackID=" + to_string(medium) +
            ";rtptime=" + to_string(stream.packager.Sources()[medium].Timestamp(time));
  return info;
}

void RtspPlayback::Play() {
  // A repeated PLAY changes nothing. With just a back channel set up, there is no kind and no
  // viewer is needed.
  if (std::exchange(isPlaying, true) || !kind) return;
  if (kind == Kind::Multicast) return JoinMulticast();
  if (kind == Kind::Interleaved)
    viewer = std::make_shared<InterleavedViewer>(stream, connection, routes);
  else
    viewer = std::make_shared<RtpUdpViewer>(stream, service.context.loop, service.sockets, connection.Remote().address,
                                            routes);
  viewer->Join(/*fromCache=*/true);
}

// The stream has a weak reference and the playbacks share ownership, so the multicast ends when
// the last of them lets go. A later viewer asks for a key frame, since sending the cache again
// would disturb those already watching.
void RtspPlayback::JoinMulticast() {
  if ((viewer = stream.multicast.lock())) return stream.fanOut.session.keyFrameRequest.Make();
  RtpRoutes all;
  // The routes cover all media, not just those of the first client, because others who join may
  // have set up different ones.
  for (uint32_t medium = 0; medium < stream.MediumCount(); ++medium) all.media[medium] = stream.MulticastRoute(medium);
  stream.multicast = viewer = std::make_shared<RtpUdpViewer>(stream, service.context.loop, service.sockets,
                                                             service.context.settings.location, all);
  viewer->Join(/*fromCache=*/true);
}

void RtspPlayback::Pause() {
  isPlaying = false;
  // For multicast this gives up one share, and the others go on watching.
  viewer.reset();
}

void RtspPlayback::OnFrame(uint8_t channel, std::string_view packet) {
  if (backChannel && backTransport.kind == Kind::Interleaved && channel == backTransport.route->data)
    backChannel->Receive(packet);
}

void RtspPlayback::OnDatagram(uint16_t port, std::string_view packet) {
  // Any datagram counts as a sign of life for IsOverdue, whether or not it is for the back
  // channel.
  lastDatagram = std::chrono::steady_clock::now();
  if (backChannel && backTransport.kind == Kind::Udp && port == backTransport.route->data) backChannel->Receive(packet);
}

void RtspPlayback::OnDrained() {
  // Only the interleaved viewer waits for this connection to drain; UDP viewers don't send through
  // it.
  if (IsPlayingInterleaved()) viewer->Flush();
}

} // namespace orva::network
