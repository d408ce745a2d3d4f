// Tells this machine's name on the network, and its IPv4 adapters.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace orva::net {

struct Adapter {
  std::string name, address;
  uint32_t prefixLength = 0;
  std::string hardwareAddress; // "02:00:5e:10:00:01"
  bool isLoopback = false, canMulticast = false;
  uint32_t index = 0; // the system's; one that was unplugged comes back with another

  bool operator==(const Adapter&) const = default;
  bool IsOnLink(const std::string& peerAddress) const;
};

// Returns one entry for each IPv4 address of each adapter that is up.
std::vector<Adapter> ListAdapters();
std::string HostName();

} // namespace orva::net
