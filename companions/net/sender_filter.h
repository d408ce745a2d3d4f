// Admits only the datagrams of a peer. Another sender could otherwise replace it, or keep a session alive that has
// ended.
#pragma once

#include "companions/net/endpoint.h"

#include <chrono>
#include <string_view>
#include <vector>

namespace orva::net {

class SenderFilter {
 public:
  enum class Strictness {
    PeerOnly,
    PeerFirst // for a group, whose sender may be another host than the one that has named it
  };

  SenderFilter() = default; // admits everybody
  // These are the numeric addresses that one peer may have. Without a port, it sends from any.
  explicit SenderFilter(const std::vector<std::string>& hosts, uint16_t port = 0,
                        Strictness strictness = Strictness::PeerOnly);

  // `host` has the bytes of the sender's address. `hasPeersSource`: the datagram names the SSRC that the peer has had.
  bool Admit(std::string_view host, uint16_t port, bool hasPeersSource = false);

 private:
  using Clock = std::chrono::steady_clock;
  bool AdmitPeer(std::string_view host, uint16_t port, bool hasPeersSource);

  std::vector<std::string> hosts; // as bytes
  uint16_t agreedPort = 0;
  std::optional<uint16_t> presentPort;
  Clock::time_point lastHeard; // on that port
  bool admitsOthers = true, hasLogged = false;
};

} // namespace orva::net
