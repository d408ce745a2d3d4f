// Admits only the peer's datagrams. Anybody else could otherwise send video and audio into a call, or keep it alive.
#pragma once

#include "companions/net/sender_filter.h"

#include <array>
#include <bitset>
#include <chrono>

namespace orva::sip {

class SourceFilter {
 public:
  using Clock = std::chrono::steady_clock;
  using RtpHeader = std::array<uint8_t, 12>;
  struct Sender {
    uint32_t host = 0; // IPv4, in network order
    uint16_t port = 0;
  };

  void Expect(const net::Endpoint& rtpPeer, const net::Endpoint& rtcpPeer, const std::bitset<128>& types);
  bool AdmitsRtp(Sender sender, const RtpHeader& header);
  bool AdmitsRtcp(Sender sender, const RtpHeader& start); // zeros follow a datagram that is shorter
  Clock::time_point LastHeard() const { return lastHeard; }

 private:
  struct Channel {
    net::Endpoint peer;
    net::SenderFilter senders;

    void Expect(const net::Endpoint& next);
    bool Admit(Sender sender, bool hasPeersSource);
  };

  Channel rtp, rtcp;
  std::bitset<128> payloadTypes;
  std::optional<uint32_t> ssrc; // of the present source
  Clock::time_point lastOfSsrc, lastHeard;
};

} // namespace orva::sip
