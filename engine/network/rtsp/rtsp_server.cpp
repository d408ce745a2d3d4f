/*
 * Sessions are offered as RTSP streams to clients that connect directly or through an HTTP tunnel.
 * Open makes one stream for each session, then prepares UDP and multicast, and listens last, so
 * that a client finds all of this in place. Send passes a packet to the fan-out of its session's
 * stream. The clients work on the shared service, which is declared before them and so outlives
 * them.
 */
#include "companions/log.h"
#include "companions/net/http_server.h"
#include "engine/network/rtsp/rtsp.h"
#include "engine/network/rtsp/rtsp_client.h"
#include "engine/network/ts/ts_packager.h"

namespace orva::network {
namespace {

class RtspServer : public Sender {
 public:
  RtspServer(const SenderContext& context, bool isTransportStream)
      : settings(context.settings), loop(context.loop), service{context, isTransportStream}, clients(loop) {}

  void Send(size_t sessionIndex, const StreamPacket& packet) override {
    service.streams[sessionIndex].fanOut.Send(packet);
  }

 private:
  bool Open() override { return CreateStreams() && OpenUdp() && OpenMulticast() && Listen(); }

  bool CreateStreams() {
    for (Session& session : service.context.sessions) {
      auto packager =
          service.isTransportStream ? CreateTsRtpPackager(session, settings.pids) : CreateRtpPackager(session.tracks);
      // Leaving out just this stream would shift the later ones, and Send needs streams[i] to
      // belong to session i.
      if (!packager) return false;
      service.streams.emplace_back(session, std::move(packager));
    }
    return true;
  }

  bool OpenUdp() {
    std::optional<RtpSockets> sockets = RtpSockets::Open(loop, settings.adapter);
    if (!sockets) return false;
    service.sockets = std::move(*sockets);
    // Both sockets share this handler. The sender's endpoint selects the playback, and a datagram
    // from an endpoint that isn't in udpPeers is dropped.
    const auto onDatagram = [this](std::string_view packet, const net::Endpoint& sender) {
      if (const auto peer = service.udpPeers.find(sender.Text()); peer != service.udpPeers.end())
        peer->second->OnDatagram(sender.port, packet);
    };
    service.sockets.data->Receive(onDatagram);
    service.sockets.reports->Receive(onDatagram);
    return true;
  }

  // All sessions share the group, each with ports of its own.
  bool OpenMulticast() {
    if (settings.location.empty() || service.streams.empty()) return true;
    // RTP data conventionally has an even port and its reports the next one. From 5005, two
    // streams of two media each get 5004 and 5008. The sum is wider than a port, so running past
    // the last one is noticed below.
    uint32_t port = service.context.sessions[0].delivery.multicastPort & ~1u;
    for (RtspStream& stream : service.streams) {
      stream.multicastPort = uint16_t(port);
      port += 2 * stream.MediumCount();
    }
    if (port <= UINT16_MAX && net::IsMulticast(settings.location) && !net::Endpoint{settings.location}.IsIpv6() &&
        service.sockets.SetMulticastRoute(settings.adapter, MulticastTimeToLive))
      return true;
    CompanionLog("[NETWORK] RTSP: can't send to the multicast group %s", settings.location.c_str());
    return false;
  }

  bool Listen() {
    listener = net::TcpListener::Open(
        loop, {settings.adapter, settings.port},
        [this](auto connection) { clients.Add(std::make_shared<RtspClient>(service, std::move(connection))); },
        MaxViewers);
    if (!listener || !settings.httpPort) return listener != nullptr;
    tunnelServer = net::HttpServer::Open(
        loop, {settings.adapter, settings.httpPort},
        [this](const net::HttpExchange& exchange) { OnTunnelRequest(exchange); },
        {.maxConnections = MaxViewers,
         .hasEndlessBody = [](const net::HttpRequest& request) { return request.method == "POST"; }});
    return tunnelServer != nullptr;
  }

  // A GET carries all that we send; POSTs with the same cookie bring the requests. The login is that of RTSP, inside.
  void OnTunnelRequest(const net::HttpExchange& exchange) {
    constexpr size_t MaxCookieBytes = 128;
    const net::HttpRequest& request = exchange.Request();
    const std::string cookie(request.Header("x-sessioncookie"));
    std::erase_if(tunnels, [](const auto& entry) { return entry.second.expired(); });
    // The check with contains is needed because operator[] alone would add an entry for an unknown
    // cookie.
    const auto client = tunnels.contains(cookie) ? tunnels[cookie].lock() : nullptr;
    // A POST has to come from the address of the client that its cookie names; any other gets the
    // 400 below. Bytes that were received along with the request are passed on, since they may
    // already hold RTSP requests.
    if (request.method == "POST" && client && client->Address() == request.remote.address) {
      auto [connection, received] = exchange.TakeOver();
      return client->AttachTunnel(std::move(connection), received);
    }
    if (request.method != "GET" || client || cookie.empty() || cookie.size() > MaxCookieBytes)
      return exchange.Respond({400});
    auto connection = exchange.TakeOver().connection;
    // This is sent before the client exists, so that it precedes all RTSP on the connection.
    connection->Send(net::FormatHead(
        "HTTP/1.0", 200,
        {{"Content-Type", "application/x-rtsp-tunnelled"}, {"Cache-Control", "no-store"}, {"Connection", "close"}}));
    const auto created = std::make_shared<RtspClient>(service, std::move(connection));
    // The entry is weak: it doesn't keep the client alive, and the cookie can be used again once
    // the client is gone.
    tunnels[cookie] = created;
    clients.Add(created);
  }

  const SenderSettings& settings;
  net::EventLoop& loop;
  RtspService service;
  ClientList clients;
  std::map<std::string, std::weak_ptr<RtspClient>> tunnels; // by cookie
  std::unique_ptr<net::TcpListener> listener;
  std::unique_ptr<net::HttpServer> tunnelServer;
};

} // namespace

std::unique_ptr<Sender> CreateRtspServer(const SenderContext& context) {
  return std::make_unique<RtspServer>(context, /*isTransportStream=*/false);
}

std::unique_ptr<Sender> CreateRawUdpRtspServer(const SenderContext& context) {
  return std::make_unique<RtspServer>(context, /*isTransportStream=*/true);
}

} // namespace orva::network
