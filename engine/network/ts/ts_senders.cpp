#include "engine/network/ts/ts_senders.h"

#include "companions/log.h"
#include "companions/net/encoding.h"
#include "companions/net/resolve.h"
#include "engine/network/http_streams.h"
#include "engine/network/rtp/rtp_viewers.h"
#include "engine/network/tcp_uplink.h"
#include "engine/network/ts/ts_packager.h"

namespace orva::network {
namespace {

class DatagramSender : public Sender {
 public:
  DatagramSender(const SenderContext& context, bool isRaw) : context(context), isRaw(isRaw) {}

  void Send(size_t /*sessionIndex*/, const StreamPacket& packet) override {
    feed->fanOut.Send(packet);
    context.isFailing = viewer->IsRefused();
  }

 private:
  bool Open() override {
    SenderSettings& settings = context.settings;
    const std::optional<std::string> address = net::ResolveReceiver(settings.url.host);
    if (!address) {
      CompanionLog("[NETWORK] the host %s is unknown", settings.url.host.c_str());
      return false;
    }
    settings.url.host = *address; // a restart must not hold up the loop with the name, which may be unknown by then
    auto packager = CreateTsRtpPackager(context.sessions[0], settings.pids);
    if (!packager || !OpenSockets(*address)) return false;
    feed.emplace(context.sessions[0], std::move(packager));
    const RtpRoute route{settings.url.port, uint16_t(std::min(settings.url.port + 1, UINT16_MAX))};
    viewer.emplace(*feed, context.loop, *sockets, *address, RtpRoutes{{{0, route}}, isRaw}).Join(/*fromCache=*/false);
    return true;
  }

  bool OpenSockets(const std::string& address) {
    const SenderSettings& settings = context.settings;
    const bool isIpv6 = net::Endpoint{address}.IsIpv6();
    sockets = RtpSockets::Open(context.loop, settings.adapter.empty() && isIpv6 ? "::" : settings.adapter);
    if (!sockets || isIpv6 || !net::IsMulticast(address)) return sockets.has_value();
    const auto hops = net::ParseNumber<uint8_t>(net::QueryValue(settings.url.query, "ttl").value_or(""));
    if (sockets->SetMulticastRoute(settings.adapter, hops.value_or(MulticastTimeToLive))) return true;
    CompanionLog("[NETWORK] can't send to the multicast group %s", address.c_str());
    return false;
  }

  const SenderContext context;
  const bool isRaw;
  std::optional<RtpSockets> sockets;
  std::optional<RtpFeed> feed;
  std::optional<RtpUdpViewer> viewer;
};

class ListeningSender : public Sender {
 public:
  ListeningSender(const SenderContext& context, bool isHttp)
      : context(context),
        isHttp(isHttp),
        http(context, "video/mp2t", [this](const std::string&) { return &*fanOut; }) {}

  void Send(size_t /*sessionIndex*/, const StreamPacket& packet) override { fanOut->Send(packet); }

 private:
  bool Open() override {
    auto packager = CreateTsPackager(context.sessions[0], context.settings.pids);
    if (!packager) return false;
    fanOut.emplace(context.sessions[0], std::move(packager));
    const net::Endpoint local = context.settings.ListeningEndpoint();
    if (isHttp) return http.Listen(local);
    listener = net::TcpListener::Open(
        context.loop, local, [this](auto connection) { audience.Add(*fanOut, std::move(connection)); }, MaxViewers);
    return listener != nullptr;
  }

  const SenderContext context;
  const bool isHttp;
  std::optional<FanOut> fanOut;
  HttpStreams http;
  TcpAudience audience;
  std::unique_ptr<net::TcpListener> listener;
};

} // namespace

std::unique_ptr<Sender> CreateTsOverUdp(const SenderContext& context) {
  return std::make_unique<DatagramSender>(context, /*isRaw=*/true);
}

std::unique_ptr<Sender> CreateTsOverRtp(const SenderContext& context) {
  return std::make_unique<DatagramSender>(context, /*isRaw=*/false);
}

std::unique_ptr<Sender> CreateTsOverTcp(const SenderContext& context) {
  return std::make_unique<ListeningSender>(context, /*isHttp=*/false);
}

std::unique_ptr<Sender> CreateTsOverHttp(const SenderContext& context) {
  return std::make_unique<ListeningSender>(context, /*isHttp=*/true);
}

std::unique_ptr<Sender> CreateTsOverPassiveTcp(const SenderContext& context) {
  return CreatePublisher(context,
                         {CreateTsPackager(context.sessions[0], context.settings.pids),
                          [](const UplinkSettings& settings) { return std::make_unique<TcpUplink>(settings, 0); },
                          /*startsWithoutServer=*/true});
}

} // namespace orva::network
