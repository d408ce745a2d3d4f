// UDP on an event loop. Sending never blocks.
#pragma once

#include "companions/net/endpoint.h"
#include "companions/net/event_loop.h"

#include <span>
#include <string_view>

namespace orva::net {

struct UdpOptions {
  bool sharesPort = false; // with other sockets, as listeners to a multicast group do
  bool logsFailure = true; // off while looking for a free port
};

class UdpSocket {
 public:
  using ReceiveHandler = std::function<void(std::string_view datagram, const Endpoint& sender)>;
  struct State;

  // Null when the port or the address can't be had.
  static std::unique_ptr<UdpSocket> Open(EventLoop& loop, const Endpoint& local, UdpOptions options = {});
  explicit UdpSocket(std::shared_ptr<State> state) : state(std::move(state)) {}
  ~UdpSocket();
  UdpSocket(const UdpSocket&) = delete;
  UdpSocket& operator=(const UdpSocket&) = delete;

  uint16_t Port() const;
  // IPv4. `adapter` is a numeric address; empty leaves the choice to the routing table.
  bool JoinGroup(const std::string& group, const std::string& adapter);
  bool SetMulticastRoute(const std::string& adapter, int timeToLive);

  void Receive(ReceiveHandler onDatagram); // once; it goes on until the socket is destroyed
  bool Send(const Endpoint& to, std::string_view datagram);
  // Returns how many the kernel took. The first that it has no capacity for ends the call; others that fail are lost
  // as if on the way, and counted as taken.
  size_t Send(const Endpoint& to, std::span<const std::string_view> datagrams);

 private:
  std::shared_ptr<State> state;
};

} // namespace orva::net
