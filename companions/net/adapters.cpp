#include "companions/net/adapters.h"

#include "companions/net/encoding.h"

#include <bit>
#include <climits>
#include <memory>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <unistd.h>

namespace orva::net {
namespace {

bool HasFamily(const ifaddrs& entry, int family) { return entry.ifa_addr && entry.ifa_addr->sa_family == family; }

const in_addr& Ipv4Of(const sockaddr* address) { return reinterpret_cast<const sockaddr_in*>(address)->sin_addr; }

std::string HardwareAddress(const ifaddrs* list, std::string_view name) {
  std::string bytes(6, '\0'), text;
  for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
    if (!HasFamily(*entry, AF_PACKET) || name != entry->ifa_name) continue;
    const auto& link = *reinterpret_cast<const sockaddr_ll*>(entry->ifa_addr);
    if (link.sll_halen == bytes.size()) bytes.assign(link.sll_addr, link.sll_addr + link.sll_halen);
  }
  for (const char& byte : bytes) text.append(":").append(ToHex({&byte, 1}));
  return text.substr(1);
}

} // namespace

bool Adapter::IsOnLink(const std::string& peerAddress) const {
  in_addr own, peer;
  return inet_pton(AF_INET, address.c_str(), &own) == 1 && inet_pton(AF_INET, peerAddress.c_str(), &peer) == 1 &&
         uint32_t(std::countl_zero(ntohl(own.s_addr ^ peer.s_addr))) >= prefixLength;
}

std::vector<Adapter> ListAdapters() {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list)) return {};
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, freeifaddrs);
  std::vector<Adapter> adapters;
  for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
    if (!HasFamily(*entry, AF_INET) || !entry->ifa_netmask || !(entry->ifa_flags & IFF_UP)) continue;
    char address[INET_ADDRSTRLEN];
    adapters.push_back({.name = entry->ifa_name,
                        .address = inet_ntop(AF_INET, &Ipv4Of(entry->ifa_addr), address, sizeof address),
                        .prefixLength = uint32_t(std::popcount(Ipv4Of(entry->ifa_netmask).s_addr)),
                        .hardwareAddress = HardwareAddress(list, entry->ifa_name),
                        .isLoopback = (entry->ifa_flags & IFF_LOOPBACK) != 0,
                        .canMulticast = (entry->ifa_flags & (IFF_MULTICAST | IFF_LOOPBACK)) != 0,
                        .index = if_nametoindex(entry->ifa_name)});
  }
  return adapters;
}

std::string HostName() {
  char name[HOST_NAME_MAX + 1] = "";
  gethostname(name, HOST_NAME_MAX);
  return name;
}

} // namespace orva::net
