// Tells the peer's datagrams from a stranger's, who could otherwise show and say things in a call, or keep it alive.
#pragma once

#include <array>
#include <bitset>
#include <chrono>
#include <cstdint>
#include <optional>

namespace orva::sip {

class SourceFilter {
 public:
  using Clock = std::chrono::steady_clock;
  using RtpHeader = std::array<uint8_t, 12>;
  struct Address {
    uint32_t host = 0; // IPv4, in network order
    uint16_t port = 0;
    bool operator==(const Address&) const = default;
  };

  void Expect(Address rtpAddress, Address rtcpAddress, const std::bitset<128>& types);
  bool AdmitsRtp(Address sender, const RtpHeader& header);
  bool AdmitsRtcp(Address sender);
  Clock::time_point LastHeard() const { return lastHeard; }

 private:
  // Most peers send from the port on which they receive, but needn't. So the first port of the peer's host is taken,
  // until something comes from the signalled one.
  struct Channel {
    Address signalled;
    std::optional<uint16_t> port = std::nullopt;
    bool hasLogged = false;

    bool Admits(Address sender);
  };

  Channel rtp, rtcp;
  std::bitset<128> payloadTypes;
  uint32_t ssrc = 0;
  Clock::time_point lastOfSsrc, lastHeard;
};

} // namespace orva::sip
