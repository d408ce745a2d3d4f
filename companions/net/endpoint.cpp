#include "companions/net/endpoint.h"

#include <algorithm>
#include <array>
#include <memory>

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <netdb.h>

namespace orva::net {
namespace {

using AddressBytes = std::array<uint8_t, 16>; // of an IPv6 address, or of one that stands for IPv4

constexpr size_t Ipv4Start = 12;
constexpr AddressBytes Mapped{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF}, // ::ffff:0:0/96
    Translated{0, 0x64, 0xFF, 0x9B};                                     // 64:ff9b::/96, which NAT64 leads to IPv4

// Returns zeros for what is no address.
AddressBytes ParseAddress(const std::string& address) {
  AddressBytes bytes = Mapped;
  if (inet_pton(AF_INET, address.c_str(), &bytes[Ipv4Start]) == 1) return bytes;
  bytes = {};
  inet_pton(AF_INET6, address.substr(0, address.find('%')).c_str(), bytes.data());
  if (std::equal(bytes.begin(), bytes.begin() + Ipv4Start, Translated.begin()))
    std::copy_n(Mapped.begin(), Ipv4Start, bytes.begin());
  return bytes;
}

struct Range {
  AddressBytes start;
  size_t bits;

  bool Has(const AddressBytes& address) const {
    const size_t whole = bits / 8;
    return std::equal(address.begin(), address.begin() + std::ptrdiff_t(whole), start.begin()) &&
           (bits % 8 == 0 || (address[whole] ^ start[whole]) >> (8 - bits % 8) == 0);
  }
};

constexpr Range Ipv4Range(uint8_t first, uint8_t second, size_t bits) {
  Range range{Mapped, 8 * Ipv4Start + bits};
  range.start[Ipv4Start] = first;
  range.start[Ipv4Start + 1] = second;
  return range;
}

constexpr Range InternalRanges[] = {Ipv4Range(0, 0, 8), // this machine, for a client on Linux
                                    Ipv4Range(10, 0, 8),
                                    Ipv4Range(100, 64, 10), // behind a provider's NAT
                                    Ipv4Range(127, 0, 8),
                                    Ipv4Range(169, 254, 16),
                                    Ipv4Range(172, 16, 12),
                                    Ipv4Range(192, 168, 16),
                                    {{}, 127},          // :: and ::1
                                    {{0xFC}, 7},        // fc00::/7
                                    {{0xFE, 0x80}, 9}}; // fe80::/10, and fec0::/10 of old networks

} // namespace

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

bool IsInternal(const std::string& address) {
  const AddressBytes bytes = ParseAddress(address);
  return std::ranges::any_of(InternalRanges, [&](const Range& range) { return range.Has(bytes); });
}

uint64_t OwnerOf(const std::string& address) {
  const AddressBytes bytes = ParseAddress(address);
  const bool isIpv4 = std::equal(bytes.begin(), bytes.begin() + Ipv4Start, Mapped.begin());
  uint64_t owner = 0;
  // The second half of an IPv4 address's form isn't the start of any IPv6 address.
  for (size_t index = isIpv4 ? 8 : 0, end = index + 8; index < end; ++index) owner = owner << 8 | bytes[index];
  return owner;
}

} // namespace orva::net
