#include "companions/net/endpoint.h"

#include <memory>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <netdb.h>

namespace orva::net {

std::optional<std::string> NumericAddress(const sockaddr* address, socklen_t size) {
  char text[NI_MAXHOST];
  if (getnameinfo(address, size, text, sizeof text, nullptr, 0, NI_NUMERICHOST)) return std::nullopt;
  return text;
}

std::optional<std::string> AdapterAddress(const std::string& adapter) {
  in6_addr parsed;
  if (adapter.empty() || inet_pton(AF_INET, adapter.c_str(), &parsed) == 1 ||
      inet_pton(AF_INET6, adapter.c_str(), &parsed) == 1)
    return adapter;
  if (adapter == "localhost") return "127.0.0.1";
  ifaddrs* list = nullptr;
  if (getifaddrs(&list)) return std::nullopt;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, freeifaddrs);
  for (const ifaddrs* entry = list; entry; entry = entry->ifa_next)
    if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET && adapter == entry->ifa_name)
      return NumericAddress(entry->ifa_addr, sizeof(sockaddr_in));
  return std::nullopt;
}

bool IsMulticast(const std::string& address) {
  if (in_addr v4; inet_pton(AF_INET, address.c_str(), &v4) == 1) return IN_MULTICAST(ntohl(v4.s_addr));
  in6_addr v6;
  return inet_pton(AF_INET6, address.c_str(), &v6) == 1 && IN6_IS_ADDR_MULTICAST(&v6);
}

} // namespace orva::net
