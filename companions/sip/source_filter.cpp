#include "companions/sip/source_filter.h"

#include "companions/log.h"

#include <utility>

#include <arpa/inet.h>

namespace orva::sip {

bool SourceFilter::Channel::Admits(Address sender) {
  if (sender.host == signalled.host && (!port || sender.port == signalled.port)) port = sender.port;
  if (sender.host == signalled.host && sender.port == port) return true;
  char host[INET_ADDRSTRLEN];
  if (!std::exchange(hasLogged, true))
    CompanionLog("[SIP] media from %s:%u are dropped: that is not the peer's address",
                 inet_ntop(AF_INET, &sender.host, host, sizeof host), sender.port);
  return false;
}

void SourceFilter::Expect(Address rtpAddress, Address rtcpAddress, const std::bitset<128>& types) {
  if (rtp.signalled != rtpAddress) rtp = {rtpAddress};
  if (rtcp.signalled != rtcpAddress) rtcp = {rtcpAddress};
  payloadTypes = types;
}

bool SourceFilter::AdmitsRtp(Address sender, const RtpHeader& header) {
  // Each source costs a jitter buffer with its thread, so a new one has to wait until the old one is silent.
  constexpr auto SilenceBeforeNewSource = std::chrono::milliseconds(200);
  constexpr int Version = 2;
  if (header[0] >> 6 != Version || !rtp.Admits(sender)) return false;
  lastHeard = Clock::now();
  const uint32_t source = uint32_t(header[8]) << 24 | header[9] << 16 | header[10] << 8 | header[11];
  if (!payloadTypes[header[1] & 0x7F] || (source != ssrc && lastHeard - lastOfSsrc < SilenceBeforeNewSource))
    return false;
  ssrc = source;
  lastOfSsrc = lastHeard;
  return true;
}

bool SourceFilter::AdmitsRtcp(Address sender) {
  if (!rtcp.Admits(sender)) return false;
  lastHeard = Clock::now();
  return true;
}

} // namespace orva::sip
