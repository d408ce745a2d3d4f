// Reads and writes session descriptions, as far as a phone needs them. What it doesn't need is skipped when reading.
#pragma once

#include "companions/net/endpoint.h"

#include <map>
#include <string_view>
#include <vector>

namespace orva::sip {

struct RtpFormat {
  uint32_t payloadType = 0;
  std::string name = {}; // empty: the description doesn't tell
  uint32_t clockRate = 0, channels = 1;
  std::map<std::string, std::string> parameters = {}; // from a=fmtp, with the names in lower case

  std::string Parameter(const std::string& key, const char* fallback = "") const {
    return parameters.contains(key) ? parameters.at(key) : fallback;
  }
  bool operator==(const RtpFormat&) const = default;
};

struct MediaDescription {
  std::string kind, protocol;
  net::Endpoint rtp = {}, rtcp = {}; // port 0: the stream is refused; no address: it is not numeric IPv4
  std::vector<RtpFormat> formats = {};
  std::string firstFormat = "0"; // as it is written, for a refusal
  bool sends = true, receives = true;
  bool takesPli = false, takesFir = false; // the two requests for a key frame
  bool takesNack = false;                  // it sends lost packets again
  double frameRate = 0;                    // written, but never read
};

using SessionDescription = std::vector<MediaDescription>;

std::optional<SessionDescription> ParseSdp(std::string_view text); // nothing for a malformed one

struct Origin {
  std::string address;
  uint32_t sessionId = 0, version = 0;
};
std::string WriteSdp(const Origin& origin, const SessionDescription& description);

} // namespace orva::sip
