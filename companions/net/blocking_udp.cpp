#include "companions/net/blocking_udp.h"

#include "companions/net/asio_support.h"

#include <arpa/inet.h>
#include <asio/ip/udp.hpp>

namespace orva::net {
namespace {

using asio::ip::udp;

constexpr int ReceiveBufferBytes = 4 << 20; // a key frame arrives in one burst
constexpr size_t MostDatagramBytes = 65536;

bool JoinGroup(int descriptor, const udp::endpoint& group, const std::string& adapter) {
  const bool isIpv6 = group.address().is_v6();
  if (ip_mreq request{}; !isIpv6 && inet_pton(AF_INET, adapter.c_str(), &request.imr_interface) == 1) {
    request.imr_multiaddr.s_addr = htonl(group.address().to_v4().to_uint());
    return setsockopt(descriptor, IPPROTO_IP, IP_ADD_MEMBERSHIP, &request, sizeof request) == 0;
  }
  group_req request{};
  std::memcpy(&request.gr_group, group.data(), group.size());
  return setsockopt(descriptor, isIpv6 ? IPPROTO_IPV6 : IPPROTO_IP, MCAST_JOIN_GROUP, &request, sizeof request) == 0;
}

} // namespace

std::unique_ptr<BlockingUdp> BlockingUdp::Open(const Endpoint& local, const std::string& adapter) {
  asio::error_code invalid;
  const udp::endpoint address = ToAsio<udp>(local, invalid);
  if (invalid) return nullptr;
  auto made =
      std::make_unique<BlockingUdp>(socket(address.protocol().family(), SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  const bool isGroup = address.address().is_multicast();
  if (isGroup) SetOption(made->descriptor, SOL_SOCKET, SO_REUSEADDR, 1);
  SetOption(made->descriptor, SOL_SOCKET, SO_RCVBUF, ReceiveBufferBytes);
  // Bound to the group, it gets nothing of others that have the same port.
  if (bind(made->descriptor, address.data(), socklen_t(address.size()))) return nullptr;
  return !isGroup || JoinGroup(made->descriptor, address, adapter) ? std::move(made) : nullptr;
}

std::pair<std::unique_ptr<BlockingUdp>, std::unique_ptr<BlockingUdp>> BlockingUdp::OpenPair(
    const std::string& address) {
  for (int attempt = 0; attempt < 100; ++attempt) {
    std::unique_ptr<BlockingUdp> first = Open({address, 0});
    if (!first) break;
    const uint16_t port = first->Port();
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
  buffer.resize(MostDatagramBytes);
  socklen_t length = sizeof from;
  const ssize_t size =
      recvfrom(descriptor, buffer.data(), buffer.size(), 0, reinterpret_cast<sockaddr*>(&from), &length);
  if (size < 0) return std::nullopt;
  const auto* v4 = reinterpret_cast<const sockaddr_in*>(&from);
  const auto* v6 = reinterpret_cast<const sockaddr_in6*>(&from);
  const std::string_view sender = from.ss_family == AF_INET6
                                      ? std::string_view(reinterpret_cast<const char*>(&v6->sin6_addr), 16)
                                      : std::string_view(reinterpret_cast<const char*>(&v4->sin_addr), 4);
  const uint16_t port = ntohs(v4->sin_port); // which is at the same place in both
  return Datagram{std::string_view(buffer).substr(0, size_t(size)), sender, port};
}

void BlockingUdp::Send(const Endpoint& to, std::string_view datagram) {
  asio::error_code invalid;
  const udp::endpoint target = ToAsio<udp>(to, invalid);
  if (!invalid)
    sendto(descriptor, datagram.data(), datagram.size(), MSG_NOSIGNAL, target.data(), socklen_t(target.size()));
}

uint16_t BlockingUdp::Port() const {
  udp::endpoint local;
  socklen_t size = socklen_t(local.capacity());
  if (getsockname(descriptor, local.data(), &size)) return 0;
  local.resize(size);
  return local.port();
}

} // namespace orva::net
