// Writes and reads the messages of WS-Discovery (the version of April 2005, which ONVIF uses).
#pragma once

#include "companions/net/endpoint.h"
#include "companions/onvif/discovery.h"
#include "companions/onvif/soap.h"

namespace orva::onvif {

inline constexpr const char* DiscoveryGroup = "239.255.255.250";
inline constexpr uint16_t DiscoveryPort = 3702;

// An announcement is a device as it presents itself.
struct Announcement {
  std::string uuid;
  std::vector<std::string> scopes;
  net::Endpoint service; // an empty address stands for every adapter's
};

struct Sequence {
  uint32_t instance = 0, message = 0;
};

std::string MakeProbe(const std::string& type); // an empty one asks all devices
std::string MakeHello(const Announcement& device, Sequence sequence);
std::string MakeBye(const Announcement& device, Sequence sequence);
// Returns nothing unless the datagram is a probe that the device matches.
std::optional<std::string> AnswerProbe(std::string_view datagram, const Announcement& device, Sequence sequence);
// Leaves out what is no ONVIF device. Whose probe is answered doesn't matter: each scan has a socket of its own, and
// many devices name it wrongly.
std::vector<FoundDevice> ReadProbeMatches(std::string_view datagram, const std::string& senderAddress);

} // namespace orva::onvif
