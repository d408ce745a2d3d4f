/*
 * Opens UDP sockets that don't block, joins multicast groups on the fitting adapters, and returns
 * datagrams together with their sender and the adapter they came on. The Listen functions settle
 * address and sender and end in Open, which binds the socket and then has JoinGroup join. Receive
 * also keeps the membership up to date: when a group has been silent, it joins again, so the owner
 * must keep calling it even while nothing arrives. Its results point into the object's own
 * buffers.
 */
#include "companions/net/blocking_udp.h"

#include "companions/log.h"
#include "companions/net/adapters.h"
#include "companions/net/asio_support.h"
#include "companions/net/encoding.h"
#include "companions/net/resolve.h"

#include <fstream>
#include <set>

#include <arpa/inet.h>
#include <asio/ip/udp.hpp>

namespace orva::net {
namespace {

using asio::ip::udp;

constexpr int ReceiveBufferBytes = 4 << 20; // a key frame arrives in one burst
constexpr size_t MostDatagramBytes = 65536;

// Returns the system's numbers of the adapters that have this address, or without one all that have any of the family.
std::set<uint32_t> FindAdapters(const std::string& address, bool isIpv6) {
  std::set<uint32_t> found;
  for (const Adapter& each : ListAdapters())
    if (address.empty() ? !isIpv6 : each.address == address) found.insert(each.index);
  // The error is ignored on purpose. For an IPv4 address the bytes are all zero, which matches no
  // adapter's address in the list below.
  asio::error_code isNoIpv6;
  const auto bytes = asio::ip::make_address_v6(address, isNoIpv6).to_bytes();
  const std::string wanted = ToHex({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  std::ifstream list("/proc/thread-self/net/if_inet6"); // which a hardened service may read, too
  std::string own, rest;
  // Each line begins with the address as 32 hex digits without colons, and then the adapter's
  // number, also in hex. The set keeps an adapter with several addresses from being joined more
  // than once per call.
  for (uint32_t number; list >> own >> std::hex >> number && std::getline(list, rest);)
    if (address.empty() ? isIpv6 : own == wanted) found.insert(number);
  return found;
}

// Returns the numeric address of a group's sender, whose name may have addresses of both families. The address is empty
// for any sender. Returns nothing for an unknown one.
std::optional<std::string> ResolveSender(const std::string& name, const std::string& group) {
  const bool isIpv6 = group.find(':') != group.npos;
  if (name.empty()) return "";
  // A group and its sender must be of the same family, so the first such address is taken. The two
  // wildcard addresses become empty, which means any sender.
  for (const std::string& address : ResolveAddresses(name))
    if ((address.find(':') != address.npos) == isIpv6) return address == "0.0.0.0" || address == "::" ? "" : address;
  CompanionLog("[NET] the sender that is named for the group %s is unknown", group.c_str()); // it may be a login
  return std::nullopt;
}

} // namespace

void AllowFragments(int descriptor) { SetOption(descriptor, IPPROTO_IP, IP_MTU_DISCOVER, IP_PMTUDISC_DONT); }

bool BlockingUdp::JoinGroup() {
  asio::error_code invalid;
  const udp::endpoint group = ToAsio<udp>(local, invalid);
  const bool isIpv6 = group.address().is_v6();
  const udp::endpoint source = ToAsio<udp>({sender, 0}, invalid);
  const bool hasSource = !sender.empty();
  // This is set even if no join succeeds, so that Receive waits a full period before it tries
  // again.
  lastSign = std::chrono::steady_clock::now();
  bool isJoined = false;
  for (const uint32_t number : FindAdapters(adapter, isIpv6)) {
    group_source_req request = {number, {}, {}}; // which begins as a group_req
    std::memcpy(&request.gsr_group, group.data(), group.size());
    std::memcpy(&request.gsr_source, source.data(), source.size());
    // One adapter that joins is enough. Where the group is already joined, the call fails and the
    // membership stays, so a repetition just adds adapters that are new, and its false result says
    // nothing about the old ones.
    isJoined |= setsockopt(descriptor, isIpv6 ? IPPROTO_IPV6 : IPPROTO_IP,
                           hasSource ? MCAST_JOIN_SOURCE_GROUP : MCAST_JOIN_GROUP, &request,
                           hasSource ? sizeof request : sizeof(group_req)) == 0;
  }
  return isJoined;
}

std::unique_ptr<BlockingUdp> BlockingUdp::Open(const Endpoint& local, const std::string& adapter,
                                               const std::string& sender) {
  asio::error_code invalid;
  const udp::endpoint address = ToAsio<udp>(local, invalid);
  if (invalid) return nullptr;
  const int family = address.protocol().family();
  const int descriptor = socket(family, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  // From here on the object owns the descriptor, so each early return closes it. If socket failed,
  // bind fails as well and null is returned.
  auto made = std::make_unique<BlockingUdp>(descriptor, local, adapter, sender);
  AllowFragments(descriptor);
  SetOption(descriptor, SOL_SOCKET, SO_RCVBUF, ReceiveBufferBytes);
  const bool isGroup = address.address().is_multicast(), isIpv6 = family == AF_INET6;
  if (isGroup) {
    // This must come before bind to have an effect there. It lets several programs listen to the
    // same group and port, while other addresses keep their port to themselves.
    SetOption(descriptor, SOL_SOCKET, SO_REUSEADDR, 1);
    // By itself, a socket gets what others on this machine have joined, too.
    isIpv6 ? SetOption(descriptor, IPPROTO_IPV6, IPV6_MULTICAST_ALL, 0)
           : SetOption(descriptor, IPPROTO_IP, IP_MULTICAST_ALL, 0);
    // Makes recvmsg tell the adapter a datagram came on. It is asked for with groups alone, so
    // Datagram::adapter stays 0 for other sockets.
    isIpv6 ? SetOption(descriptor, IPPROTO_IPV6, IPV6_RECVPKTINFO, 1)
           : SetOption(descriptor, IPPROTO_IP, IP_PKTINFO, 1);
  }
  // Bound to the group, it gets nothing of others that have the same port.
  if (bind(descriptor, address.data(), socklen_t(address.size()))) return nullptr;
  return !isGroup || made->JoinGroup() ? std::move(made) : nullptr;
}

std::unique_ptr<BlockingUdp> BlockingUdp::Listen(const std::string& address, uint16_t port, const std::string& adapter,
                                                 const std::string& sender) {
  const char* const any = address.find(':') == address.npos ? "0.0.0.0" : "::";
  // Without a group there is nothing to join: the socket is bound to the adapter, or to every
  // address of the family. `address` decides just that family, and `sender` isn't used.
  if (!IsMulticast(address)) return Open({adapter.empty() ? any : adapter, port}, adapter);
  const std::optional<std::string> known = ResolveSender(sender, address);
  return known ? Open({address, port}, adapter, *known) : nullptr;
}

std::unique_ptr<BlockingUdp> BlockingUdp::Listen(const Url& stream, const std::string& adapter) {
  // An IPv6 address has colons, so the URL's user and password may be its two halves, and are put
  // together again. The brackets around it are no part of the address.
  std::string sender = stream.user + (stream.password.empty() ? "" : ":" + stream.password); // as it is in IPv6
  std::erase_if(sender, [](char letter) { return letter == '[' || letter == ']'; });
  return Listen(ResolveReceiver(stream.host).value_or(""), stream.port, adapter, sender);
}

std::pair<std::unique_ptr<BlockingUdp>, std::unique_ptr<BlockingUdp>> BlockingUdp::OpenPair(
    const std::string& address) {
  for (int attempt = 0; attempt < 100; ++attempt) {
    std::unique_ptr<BlockingUdp> first = Open({address, 0});
    if (!first) break;
    const uint16_t port = first->Port();
    // Flipping the lowest bit gives the other port of the pair: 5004 gives 5005, and 5005 gives
    // 5004. If that one is taken, the first is closed and the system chooses another; if it was
    // odd, the swap puts the even one first.
    std::unique_ptr<BlockingUdp> second = Open({address, uint16_t(port ^ 1)});
    if (!second) continue;
    if (port & 1) first.swap(second);
    return {std::move(first), std::move(second)};
  }
  return {};
}

BlockingUdp::~BlockingUdp() {
  if (descriptor >= 0) close(descriptor);
}

std::optional<BlockingUdp::Datagram> BlockingUdp::Receive() {
  constexpr std::chrono::seconds JoinPeriod{1};
  buffer.resize(MostDatagramBytes);
  iovec piece = {buffer.data(), buffer.size()};
  // Has room for the IPv6 form, which is the larger of the two.
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(in6_pktinfo))];
  msghdr message = {&from, sizeof from, &piece, 1, control, sizeof control, 0};
  const ssize_t size = recvmsg(descriptor, &message, 0);
  const auto now = std::chrono::steady_clock::now();
  if (size < 0) {
    // An adapter that has come up since, or come back under another number, isn't joined yet.
    // JoinGroup sets lastSign, so a silent group causes about one attempt a second at most.
    if (now - lastSign > JoinPeriod && IsMulticast(local.address)) JoinGroup();
    return std::nullopt;
  }
  lastSign = now;
  const auto* v4 = reinterpret_cast<const sockaddr_in*>(&from);
  const auto* v6 = reinterpret_cast<const sockaddr_in6*>(&from);
  const std::string_view sender = from.ss_family == AF_INET6
                                      ? std::string_view(reinterpret_cast<const char*>(&v6->sin6_addr), 16)
                                      : std::string_view(reinterpret_cast<const char*>(&v4->sin_addr), 4);
  const uint16_t port = ntohs(v4->sin_port); // which is at the same place in both
  uint32_t cameOn = 0;
  // At most one kind of control message is switched on, so looking at the first is enough. Its
  // level tells the family.
  if (const cmsghdr* info = CMSG_FIRSTHDR(&message); info && info->cmsg_level == IPPROTO_IP)
    cameOn = uint32_t(reinterpret_cast<const in_pktinfo*>(CMSG_DATA(info))->ipi_ifindex);
  else if (info)
    cameOn = reinterpret_cast<const in6_pktinfo*>(CMSG_DATA(info))->ipi6_ifindex;
  return Datagram{std::string_view(buffer).substr(0, size_t(size)), sender, port, cameOn};
}

// An invalid address sends nothing, and a full send buffer drops the datagram, as the socket
// doesn't wait. The caller isn't told of either.
void BlockingUdp::Send(const Endpoint& to, std::string_view datagram) {
  asio::error_code invalid;
  const udp::endpoint target = ToAsio<udp>(to, invalid);
  if (!invalid)
    sendto(descriptor, datagram.data(), datagram.size(), MSG_NOSIGNAL, target.data(), socklen_t(target.size()));
}

// Asks the system, since `local` still has port 0 where the system chose one, as for OpenPair.
// Returns 0 on failure.
uint16_t BlockingUdp::Port() const {
  udp::endpoint local;
  socklen_t size = socklen_t(local.capacity());
  if (getsockname(descriptor, local.data(), &size)) return 0;
  local.resize(size);
  return local.port();
}

} // namespace orva::net
