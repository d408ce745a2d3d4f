// Reads the description of an RTP session (SDP, RFC 8866), as servers and people write it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace orva::source {

struct SdpMedium {
  std::string lines; // as written, from "m=" on
  std::string kind;  // "video", "audio", "application"
  uint16_t port = 0;
  bool isRaw = false;                   // its datagrams are no RTP, but the payload alone
  std::vector<int> formats;             // the payload types
  std::string encoding;                 // of the first one, in upper case; empty where the number says it all
  uint32_t clockRate = 0, channels = 0; // of that; 0 where it isn't said
  std::string control, address, sender; // as written; empty: the session's
};

struct SdpSession {
  std::string control, address, sender; // the latter: nobody else in the group is meant
  std::vector<SdpMedium> media;
};

SdpSession ReadSdp(std::string_view text);

} // namespace orva::source
