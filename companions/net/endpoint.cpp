/*
 * Judges numeric addresses by how far away they can be reached, and finds the address of an
 * adapter. ParseAddress brings IPv4 and IPv6 into one form of 16 bytes, on which the table of
 * ranges and OwnerOf work. ReachOf looks an address up in that table, and IsInternal and
 * LiesBehind draw their answers from it.
 */
#include "companions/net/endpoint.h"

#include "companions/net/adapters.h"

#include <algorithm>
#include <array>

#include <arpa/inet.h>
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
  if (inet_pton(AF_INET, address == "localhost" ? "127.0.0.1" : address.c_str(), &bytes[Ipv4Start]) == 1) return bytes;
  bytes = {};
  // inet_pton takes no zone, so "fe80::1%eth0" is cut to "fe80::1".
  inet_pton(AF_INET6, address.substr(0, address.find('%')).c_str(), bytes.data());
  // An address of NAT64 is judged by the IPv4 address inside: 64:ff9b::a00:1 becomes the form of
  // 10.0.0.1.
  if (std::equal(bytes.begin(), bytes.begin() + Ipv4Start, Translated.begin()))
    std::copy_n(Mapped.begin(), Ipv4Start, bytes.begin());
  return bytes;
}

// The order runs from near to far, and LiesBehind compares by it.
enum Reach { Machine, Link, Network, Internet };

struct Range {
  Reach reach;
  AddressBytes start;
  size_t bits;

  bool Has(const AddressBytes& address) const {
    const size_t whole = bits / 8;
    return std::equal(address.begin(), address.begin() + std::ptrdiff_t(whole), start.begin()) &&
           (bits % 8 == 0 || (address[whole] ^ start[whole]) >> (8 - bits % 8) == 0);
  }
};

constexpr Range Ipv4Range(Reach reach, uint8_t first, uint8_t second, size_t bits) {
  Range range{reach, Mapped, 8 * Ipv4Start + bits};
  range.start[Ipv4Start] = first;
  range.start[Ipv4Start + 1] = second;
  return range;
}

// No two ranges overlap, so their order doesn't matter.
constexpr Range InternalRanges[] = {Ipv4Range(Machine, 0, 0, 8), // for a client on Linux
                                    Ipv4Range(Network, 10, 0, 8),
                                    Ipv4Range(Network, 100, 64, 10), // behind a provider's NAT
                                    Ipv4Range(Machine, 127, 0, 8),
                                    Ipv4Range(Link, 169, 254, 16),
                                    Ipv4Range(Network, 172, 16, 12),
                                    Ipv4Range(Network, 192, 168, 16),
                                    {Machine, {}, 127},       // :: and ::1
                                    {Network, {0xFC}, 7},     // fc00::/7
                                    {Link, {0xFE, 0x80}, 9}}; // fe80::/10, and fec0::/10 of old networks

Reach ReachOf(const AddressBytes& address) {
  for (const Range& range : InternalRanges)
    if (range.Has(address)) return range.reach;
  return Internet;
}

} // namespace

std::optional<std::string> NumericAddress(const sockaddr* address, socklen_t size) {
  char text[NI_MAXHOST];
  if (getnameinfo(address, size, text, sizeof text, nullptr, 0, NI_NUMERICHOST)) return std::nullopt;
  return text;
}

std::optional<std::string> AdapterAddress(const std::string& adapter) {
  // An in6_addr has room for either family. Only the success of parsing counts, not the result.
  in6_addr parsed;
  if (adapter.empty() || inet_pton(AF_INET, adapter.c_str(), &parsed) == 1 ||
      inet_pton(AF_INET6, adapter.c_str(), &parsed) == 1)
    return adapter;
  if (adapter == "localhost") return "127.0.0.1";
  const std::vector<Adapter> adapters = ListAdapters();
  const auto found = std::ranges::find(adapters, adapter, &Adapter::name);
  return found == adapters.end() ? std::nullopt : std::optional(found->address);
}

bool IsMulticast(const std::string& address) {
  // IN_MULTICAST expects the host's byte order, while inet_pton writes the network's.
  if (in_addr v4; inet_pton(AF_INET, address.c_str(), &v4) == 1) return IN_MULTICAST(ntohl(v4.s_addr));
  in6_addr v6;
  return inet_pton(AF_INET6, address.c_str(), &v6) == 1 && IN6_IS_ADDR_MULTICAST(&v6);
}

// Text that is no address parses to zeros, which lie in the range of :: and ::1, so the answer for
// it is yes.
bool IsInternal(const std::string& address) { return ReachOf(ParseAddress(address)) != Internet; }

bool LiesBehind(const std::string& address, const std::string& peer) {
  const AddressBytes inner = ParseAddress(address);
  return inner != AddressBytes() && ReachOf(inner) < ReachOf(ParseAddress(peer));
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
