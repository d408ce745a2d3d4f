#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include <sys/socket.h>

namespace orva::net {

struct Endpoint {
  std::string address; // numeric, IPv4 or IPv6; to listen on, empty means every IPv4 address
  uint16_t port = 0;   // to listen on, 0 means any that is free

  bool operator==(const Endpoint&) const = default;
  bool IsIpv6() const { return address.find(':') != std::string::npos; }
  // Returns the endpoint as it stands in a URL.
  std::string Text() const { return (IsIpv6() ? "[" + address + "]" : address) + ":" + std::to_string(port); }
};

std::optional<std::string> NumericAddress(const sockaddr* address, socklen_t size);
// Returns the numeric address of an adapter that is given by address or by name ("eth0"). An empty name stays empty.
std::optional<std::string> AdapterAddress(const std::string& adapter);
bool IsMulticast(const std::string& address);
// Returns whether only this machine or its network can reach a numeric address: it is loopback, link-local or private.
bool IsInternal(const std::string& address);
// Returns whether an address leads elsewhere from here, as the host at `peer` has named it: it is that host's loopback,
// or of a link or network that we aren't on. The answer is no for a name other than "localhost".
bool LiesBehind(const std::string& address, const std::string& peer);
// Returns a number for the owner of a numeric address. One host with IPv6 has 2^64 of them, so there it stands for the
// /64.
uint64_t OwnerOf(const std::string& address);

} // namespace orva::net
