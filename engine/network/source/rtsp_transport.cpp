/*
 * Works out how each medium's packets travel between an RTSP server and this host.
 * OfferTransport() opens sockets or picks channels and writes the Transport field; TakeTransport()
 * then corrects the same route by the reply, which wins over the offer. OpenFirewalls() relies on
 * the peers that TakeTransport() fills in, so it has to come later. TakeRtpInfo() passes the
 * starting timestamps on to the media.
 */
#include "engine/network/source/rtsp_transport.h"

#include "companions/bytes.h"
#include "companions/net/encoding.h"
#include "engine/network/rtp/rtp_packager.h"

#include <algorithm>

#include <arpa/inet.h>

namespace orva::source {
namespace {

struct Pair {
  uint16_t first = 0, second = 0;
};
// Reads "5000-5001"; where the second is missing, it is the next.
Pair ReadPair(std::string_view text) {
  // "5000" alone gives 5000 and 5001. Text without a readable number gives a first of 0, which the
  // callers that read UDP ports take as not said.
  const size_t dash = text.find('-');
  const uint16_t first = net::ParseNumber<uint16_t>(text.substr(0, dash)).value_or(0);
  const auto second = dash == text.npos ? std::nullopt : net::ParseNumber<uint16_t>(text.substr(dash + 1));
  return {first, second.value_or(uint16_t(first + 1))};
}

bool IsAddress(const std::string& text) {
  in6_addr ignored;
  return inet_pton(AF_INET, text.c_str(), &ignored) == 1 || inet_pton(AF_INET6, text.c_str(), &ignored) == 1;
}

bool JoinGroup(MediumRoute& route, std::string_view agreed, const std::vector<std::string>& senders,
               std::string group) {
  if (const std::string_view given = ParameterOf(agreed, "destination"); !given.empty()) group = given;
  const uint16_t announced = route.medium->Description().port;
  const Pair given = ReadPair(ParameterOf(agreed, "port"));
  // With no port in the reply, the one from the description counts: 5004 there means 5004 for data
  // and 5005 for reports.
  const Pair ports = given.first ? given : Pair{announced, uint16_t(announced + 1)};
  if (!net::IsMulticast(group) || !ports.first) return false;
  route.sockets[0] = net::BlockingUdp::Open({group, ports.first});
  route.sockets[1] = net::BlockingUdp::Open({group, ports.second});
  for (auto& each : route.senders) each = net::SenderFilter(senders, 0, net::SenderFilter::Strictness::PeerFirst);
  // Only the data socket decides; a group can be received without its reports.
  return route.sockets[0] != nullptr;
}

} // namespace

// The result points into the list, so the list must outlive it. The first match counts, the case
// of the name doesn't matter, and entries without "=", such as "unicast", are skipped. A missing
// name and an empty value look the same.
std::string_view ParameterOf(std::string_view list, std::string_view name) {
  for (const std::string_view part : net::Split(list, ';')) {
    const size_t equals = part.find('=');
    if (equals != part.npos && net::EqualsIgnoringCase(net::Trim(part.substr(0, equals)), name))
      return net::Trim(part.substr(equals + 1));
  }
  return {};
}

// Servers mean it less strictly than the standard for URLs: what is no URL comes after the whole of the base, with its
// query, also "/track1". Only what repeats the path of the base is a path of the server.
std::string ResolveControl(const std::string& base, const std::string& control) {
  if (control.empty() || control == "*") return base;
  if (control.find("://") != control.npos) return control;
  const size_t path = std::min(base.find('/', base.find("://") + 3), base.size());
  if (path < base.size() && control.starts_with(base.substr(path))) return base.substr(0, path) + control;
  return base + (base.ends_with('/') || control[0] == '/' ? "" : "/") + control;
}

std::string OfferTransport(MediumRoute& route, RtspTransport transport, size_t number, const std::string& server) {
  const std::string protocol = route.medium->Description().isRaw ? "RAW/RAW" : "RTP/AVP";
  const auto range = [](size_t first) { return std::to_string(first) + "-" + std::to_string(first + 1); };
  if (transport == RtspTransport::Multicast) return protocol + "/UDP;multicast";
  if (transport == RtspTransport::UdpThenTcp) {
    auto [data, reports] = net::BlockingUdp::OpenPair(net::Endpoint{server}.IsIpv6() ? "::" : "0.0.0.0");
    if (!data) return {};
    route.sockets[0] = std::move(data);
    route.sockets[1] = std::move(reports);
    return protocol + "/UDP;unicast;client_port=" + range(route.sockets[0]->Port());
  }
  // Each transport but the two above ends here. A medium takes two channels, data and then
  // reports, so number 1 gets 2 and 3.
  route.channels[0] = uint8_t(2 * number);
  route.channels[1] = uint8_t(2 * number + 1);
  return protocol + "/TCP;unicast;interleaved=" + range(2 * number);
}

bool TakeTransport(MediumRoute& route, std::string_view agreed, const std::string& server, std::string group) {
  if (const std::string_view channels = ParameterOf(agreed, "interleaved"); !channels.empty()) {
    const Pair pair = ReadPair(channels);
    route.channels[0] = uint8_t(pair.first);
    route.channels[1] = uint8_t(pair.second);
    // The server may choose interleaving though UDP was offered; then the sockets are of no more
    // use.
    for (auto& socket : route.sockets) socket.reset();
  }
  if (route.channels[0]) return true;
  // A camera behind a router names its address there, which leads nobody else to it.
  const std::string source(ParameterOf(agreed, "source"));
  const bool isWithinReach = IsAddress(source) && !net::LiesBehind(source, server);
  const std::vector<std::string> senders = {isWithinReach ? source : server, server};
  // A server with several addresses may send from another one.
  route.ssrc = net::ParseNumber<uint32_t>(ParameterOf(agreed, "ssrc"), 16).value_or(0);
  // OfferTransport() opens no socket for multicast, so an empty one here means that a group is to
  // be joined.
  if (!route.sockets[0]) return JoinGroup(route, agreed, senders, std::move(group));
  const Pair ports = ReadPair(ParameterOf(agreed, "server_port"));
  // Without server_port the peers stay as they were, and OpenFirewalls() passes over those with
  // port 0.
  if (ports.first) route.peers[0] = {senders[0], ports.first};
  if (ports.first) route.peers[1] = {senders[0], ports.second};
  for (const size_t which : {0, 1}) route.senders[which] = net::SenderFilter(senders, route.peers[which].port);
  return true;
}

// "url=rtsp://host/clip/track1;seq=1;rtptime=2,url=..." Servers that know no timestamp write 0.
void TakeRtpInfo(std::span<MediumRoute> routes, std::string_view field) {
  size_t index = 0;
  for (const std::string_view entry : net::Split(field, ',')) {
    const std::string_view url = ParameterOf(entry, "url");
    const auto time = net::ParseNumber<uint32_t>(ParameterOf(entry, "rtptime"));
    auto route = std::ranges::find_if(
        routes, [&](const MediumRoute& each) { return !url.empty() && (each.url == url || each.url.ends_with(url)); });
    // An entry whose URL fits no route goes by its position: the second entry is taken for the
    // second route.
    if (route == routes.end() && index < routes.size()) route = routes.begin() + ptrdiff_t(index);
    if (route != routes.end() && time.value_or(0)) route->medium->SetStart(*time);
    ++index;
  }
}

void OpenFirewalls(std::span<const MediumRoute> routes) {
  const std::string packet = BigEndian(0x80, 1) + std::string(network::RtpHeaderBytes - 1, '\0');
  const std::string report = BigEndian(0x80C90001, 4) + std::string(4, '\0');
  for (const MediumRoute& route : routes) {
    if (route.peers[0].port && route.sockets[0]) route.sockets[0]->Send(route.peers[0], packet);
    if (route.peers[1].port && route.sockets[1]) route.sockets[1]->Send(route.peers[1], report);
  }
}

} // namespace orva::source
