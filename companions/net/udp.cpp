#include "companions/net/udp.h"

#include "companions/log.h"
#include "companions/net/asio_support.h"
#include "companions/net/blocking_udp.h"

#include <asio/ip/multicast.hpp>
#include <asio/ip/udp.hpp>

namespace orva::net {
namespace {

using asio::ip::udp;

constexpr int SendBufferBytes = 4 << 20; // holds the burst of a key frame; the kernel grants what it may

asio::ip::address_v4 ToIpv4(const std::string& address, asio::error_code& error) {
  return address.empty() || error ? asio::ip::address_v4::any() : asio::ip::make_address_v4(address, error);
}

} // namespace

struct UdpSocket::State : std::enable_shared_from_this<State> {
  explicit State(EventLoop& loop) : socket(loop.Context()) {}

  void Wait() {
    socket.async_wait(udp::socket::wait_read, [self = shared_from_this()](const asio::error_code&) {
      if (self->socket.is_open()) self->Read();
    });
  }

  void Read() {
    char buffer[65536];
    udp::endpoint sender;
    asio::error_code error;
    const size_t size = socket.receive_from(asio::buffer(buffer), sender, 0, error);
    Wait();
    if (!error) onDatagram({buffer, size}, FromAsio(sender));
  }

  udp::socket socket;
  uint16_t port = 0;
  ReceiveHandler onDatagram;
};

std::unique_ptr<UdpSocket> UdpSocket::Open(EventLoop& loop, const Endpoint& local, UdpOptions options) {
  const auto state = std::make_shared<State>(loop);
  asio::error_code error;
  const udp::endpoint endpoint = ToAsio<udp>(local, error);
  if (!error) OpenSocket(state->socket, endpoint.protocol(), error);
  if (!error) state->socket.non_blocking(true, error);
  if (!error) state->socket.set_option(udp::socket::reuse_address(options.sharesPort), error);
  if (!error) state->socket.bind(endpoint, error);
  if (!error) state->port = state->socket.local_endpoint(error).port();
  if (error) {
    if (options.logsFailure) CompanionLog("[NET] can't open UDP %s: %s", local.Text().c_str(), error.message().c_str());
    return nullptr;
  }
  AllowFragments(state->socket.native_handle());
  SetOption(state->socket.native_handle(), SOL_SOCKET, SO_SNDBUF, SendBufferBytes);
  SetOption(state->socket.native_handle(), SOL_SOCKET, SO_BROADCAST, 1);
  return std::make_unique<UdpSocket>(state);
}

UdpSocket::~UdpSocket() {
  asio::error_code ignored;
  state->socket.close(ignored);
}

uint16_t UdpSocket::Port() const { return state->port; }

bool UdpSocket::JoinGroup(const std::string& group, const std::string& adapter) {
  asio::error_code error;
  const auto groupAddress = ToIpv4(group, error), adapterAddress = ToIpv4(adapter, error);
  if (!error) state->socket.set_option(asio::ip::multicast::join_group(groupAddress, adapterAddress), error);
  return !error;
}

bool UdpSocket::SetMulticastRoute(const std::string& adapter, int timeToLive) {
  asio::error_code error;
  const auto adapterAddress = ToIpv4(adapter, error);
  if (!error) state->socket.set_option(asio::ip::multicast::outbound_interface(adapterAddress), error);
  if (!error) state->socket.set_option(asio::ip::multicast::hops(timeToLive), error);
  return !error;
}

void UdpSocket::Receive(ReceiveHandler onDatagram) {
  state->onDatagram = std::move(onDatagram);
  state->Wait();
}

bool UdpSocket::Send(const Endpoint& to, std::string_view datagram) {
  asio::error_code error;
  const udp::endpoint target = ToAsio<udp>(to, error);
  if (!error) state->socket.send_to(asio::buffer(datagram), target, 0, error);
  return !error;
}

size_t UdpSocket::Send(const Endpoint& to, std::span<const std::string_view> datagrams, bool& isRefused) {
  asio::error_code error;
  udp::endpoint target = ToAsio<udp>(to, error);
  isRefused |= bool(error);
  if (error) return datagrams.size();
  constexpr size_t Batch = 64;
  size_t done = 0;
  while (done < datagrams.size()) {
    const size_t count = std::min(Batch, datagrams.size() - done);
    iovec pieces[Batch];
    mmsghdr messages[Batch];
    for (size_t index = 0; index < count; ++index) {
      pieces[index] = {const_cast<char*>(datagrams[done + index].data()), datagrams[done + index].size()};
      messages[index] = {{target.data(), socklen_t(target.size()), &pieces[index], 1, nullptr, 0, 0}, 0};
    }
    const int sent = sendmmsg(state->socket.native_handle(), messages, unsigned(count), 0);
    if (sent < 0 && errno == EAGAIN) break;
    isRefused |= sent < 0;
    done += sent < 0 ? count : size_t(sent);
  }
  return done;
}

} // namespace orva::net
