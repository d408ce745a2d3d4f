/*
 * Lists the IPv4 network adapters that are up and tells whether a peer is in the subnet of one. A
 * first query gives the size of the list and a second fills it; further ones then ask for the
 * properties of an entry by its name. A query that fails counts as zeros.
 */
#include "companions/net/adapters.h"

#include "companions/net/encoding.h"

#include <bit>
#include <climits>
#include <span>

#include <arpa/inet.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace orva::net {
namespace {

in_addr Ipv4Of(const ifreq& entry) { return reinterpret_cast<const sockaddr_in&>(entry.ifr_addr).sin_addr; }

std::string HardwareAddress(const ifreq& entry) {
  constexpr size_t Bytes = 6;
  std::string text;
  for (const char& byte : std::span(entry.ifr_hwaddr.sa_data).first<Bytes>())
    text.append(":").append(ToHex({&byte, 1}));
  return text.substr(1);
}

} // namespace

// Counts the leading bits that both addresses share. If they differ only in their last bytes, 10
// and 77, 25 bits agree, which is enough for a prefix of 24. ntohl puts the first byte on top,
// where counting starts. Text that is no IPv4 address gives false.
bool Adapter::IsOnLink(const std::string& peerAddress) const {
  in_addr own, peer;
  return inet_pton(AF_INET, address.c_str(), &own) == 1 && inet_pton(AF_INET, peerAddress.c_str(), &peer) == 1 &&
         uint32_t(std::countl_zero(ntohl(own.s_addr ^ peer.s_addr))) >= prefixLength;
}

// getifaddrs needs sockets of the kind AF_NETLINK, which hardened services are denied.
std::vector<Adapter> ListAdapters() {
  const int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  ifconf list = {};
  if (ioctl(probe, SIOCGIFCONF, &list)) list = {}; // gives only the size
  std::vector<ifreq> entries(size_t(list.ifc_len) / sizeof(ifreq));
  list.ifc_req = entries.data();
  if (entries.empty() || ioctl(probe, SIOCGIFCONF, &list)) list = {};
  // Adapters may have vanished since the first call, so only what was filled in is kept.
  entries.resize(size_t(list.ifc_len) / sizeof(ifreq));
  std::vector<Adapter> adapters;
  for (const ifreq& entry : entries) {
    const auto ask = [&](unsigned long property) {
      // The answer overwrites the union that holds the address, so the entry is copied.
      ifreq answer = entry;
      return ioctl(probe, property, &answer) ? ifreq{} : answer;
    };
    const int flags = ask(SIOCGIFFLAGS).ifr_flags;
    if (!(flags & IFF_UP)) continue;
    char address[INET_ADDRSTRLEN];
    const in_addr own = Ipv4Of(entry);
    adapters.push_back({.name = entry.ifr_name,
                        .address = inet_ntop(AF_INET, &own, address, sizeof address),
                        .prefixLength = uint32_t(std::popcount(Ipv4Of(ask(SIOCGIFNETMASK)).s_addr)),
                        .hardwareAddress = HardwareAddress(ask(SIOCGIFHWADDR)),
                        .isLoopback = (flags & IFF_LOOPBACK) != 0,
                        .canMulticast = (flags & (IFF_MULTICAST | IFF_LOOPBACK)) != 0,
                        .index = uint32_t(ask(SIOCGIFINDEX).ifr_ifindex)});
  }
  close(probe);
  return adapters;
}

std::string HostName() {
  char name[HOST_NAME_MAX + 1] = "";
  // The last byte stays 0, so that even a name that was cut off is terminated.
  gethostname(name, HOST_NAME_MAX);
  return name;
}

} // namespace orva::net
