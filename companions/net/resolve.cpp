/*
 * Turns a host name into numeric addresses through getaddrinfo, and asks the kernel's routing
 * table which of them suits datagrams.
 */
#include "companions/net/resolve.h"

#include "companions/net/endpoint.h"

#include <algorithm>
#include <memory>

#include <arpa/inet.h>
#include <netdb.h>
#include <unistd.h>

namespace orva::net {

// The system sorts them by its routes and its settings (RFC 6724).
std::vector<std::string> ResolveAddresses(const std::string& host) {
  addrinfo hints{}, *list = nullptr;
  // With one socket type set, getaddrinfo doesn't list the same address again for each type.
  hints.ai_socktype = SOCK_DGRAM;
  if (getaddrinfo(host.c_str(), nullptr, &hints, &list)) return {};
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(list, freeaddrinfo);
  std::vector<std::string> addresses;
  for (const addrinfo* entry = list; entry; entry = entry->ai_next)
    if (const auto address = NumericAddress(entry->ai_addr, entry->ai_addrlen)) addresses.push_back(*address);
  return addresses;
}

bool HasRoute(const std::string& address) {
  sockaddr_in to{AF_INET, htons(9), {}, {}};
  // An IPv6 address ends here, so the search in ResolveReceiver passes over it.
  if (inet_pton(AF_INET, address.c_str(), &to.sin_addr) != 1) return false;
  const int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0); // connecting it sends nothing
  // For a datagram socket this only makes the kernel choose a route, and it fails when there is
  // none.
  const bool isReachable = connect(probe, reinterpret_cast<const sockaddr*>(&to), sizeof to) == 0;
  close(probe);
  return isReachable;
}

// Without a routable IPv4 address the first result is used, whatever its family.
std::optional<std::string> ResolveReceiver(const std::string& host) {
  const std::vector<std::string> addresses = ResolveAddresses(host);
  const auto chosen = std::ranges::find_if(addresses, HasRoute);
  if (chosen != addresses.end()) return *chosen;
  return addresses.empty() ? std::nullopt : std::optional(addresses[0]);
}

} // namespace orva::net
