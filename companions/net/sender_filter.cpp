#include "companions/net/sender_filter.h"

#include "companions/log.h"

#include <algorithm>
#include <utility>

#include <arpa/inet.h>

namespace orva::net {
namespace {

constexpr size_t Ipv4Bytes = 4, Ipv6Bytes = 16;

std::string BytesOf(const std::string& address) {
  char bytes[Ipv6Bytes];
  if (inet_pton(AF_INET, address.c_str(), bytes) == 1) return {bytes, Ipv4Bytes};
  const std::string bare = address.substr(0, address.find('%'));
  return inet_pton(AF_INET6, bare.c_str(), bytes) == 1 ? std::string(bytes, Ipv6Bytes) : "";
}

std::string TextOf(std::string_view host) {
  char text[INET6_ADDRSTRLEN] = "";
  inet_ntop(host.size() == Ipv4Bytes ? AF_INET : AF_INET6, host.data(), text, sizeof text);
  return text;
}

} // namespace

SenderFilter::SenderFilter(const std::vector<std::string>& hosts, uint16_t port, Strictness strictness)
    : agreedPort(port), admitsOthers(strictness == Strictness::PeerFirst) {
  std::ranges::transform(hosts, std::back_inserter(this->hosts), BytesOf);
}

bool SenderFilter::Admit(std::string_view host, uint16_t port, bool hasPeersSource) {
  const bool isPeer = AdmitPeer(host, port, hasPeersSource);
  if (isPeer && !hosts.empty()) admitsOthers = false;
  if (isPeer || admitsOthers) return true;
  if (!std::exchange(hasLogged, true))
    CompanionLog("[NET] media from %s are dropped: that is not the peer's address",
                 Endpoint{TextOf(host), port}.Text().c_str());
  return false;
}

// Most peers send from the port on which they receive, but needn't. So the first port of the peer's host is taken,
// until something comes from the agreed one. Later a NAT may give the peer another port. The SSRC shows that it is the
// peer and not a stranger behind the same NAT, who can't know it. After a hold both may be new.
bool SenderFilter::AdmitPeer(std::string_view host, uint16_t port, bool hasPeersSource) {
  constexpr auto Pause = std::chrono::milliseconds(500), LongSilence = std::chrono::milliseconds(5000);
  if (!std::ranges::count(hosts, host)) return false;
  if (!agreedPort) return true;
  const Clock::time_point now = Clock::now();
  const bool hasMoved = now - lastHeard > (hasPeersSource ? Pause : LongSilence);
  if (!presentPort || port == agreedPort || hasMoved) presentPort = port;
  if (port != presentPort) return false;
  lastHeard = now;
  return true;
}

} // namespace orva::net
