#include "companions/sip/source_filter.h"

#include "companions/bytes.h"

namespace orva::sip {

void SourceFilter::Channel::Expect(const net::Endpoint& next) {
  if (next == peer) return;
  peer = next;
  senders = net::SenderFilter({peer.address}, peer.port);
}

bool SourceFilter::Channel::Admit(Sender sender, bool hasPeersSource) {
  return senders.Admit({reinterpret_cast<const char*>(&sender.host), sizeof sender.host}, sender.port, hasPeersSource);
}

void SourceFilter::Expect(const net::Endpoint& rtpPeer, const net::Endpoint& rtcpPeer, const std::bitset<128>& types) {
  rtp.Expect(rtpPeer);
  rtcp.Expect(rtcpPeer);
  payloadTypes = types;
}

bool SourceFilter::AdmitsRtp(Sender sender, const RtpHeader& header) {
  // Each source costs a jitter buffer with its thread, so a new one has to wait until the old one is silent.
  constexpr auto SilenceBeforeNewSource = std::chrono::milliseconds(200);
  constexpr int Version = 2;
  const uint32_t source = ReadBigEndian(std::span(header).subspan<8, 4>());
  if (header[0] >> 6 != Version || !rtp.Admit(sender, source == ssrc)) return false;
  lastHeard = Clock::now();
  if (!payloadTypes[header[1] & 0x7F] || (source != ssrc && lastHeard - lastOfSsrc < SilenceBeforeNewSource))
    return false;
  ssrc = source;
  lastOfSsrc = lastHeard;
  return true;
}

bool SourceFilter::AdmitsRtcp(Sender sender, const RtpHeader& start) {
  if (!rtcp.Admit(sender, ReadBigEndian(std::span(start).subspan<4, 4>()) == ssrc)) return false;
  lastHeard = Clock::now();
  return true;
}

} // namespace orva::sip
