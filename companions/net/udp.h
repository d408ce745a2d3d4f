// UDP sockets live on an event loop. Sending never blocks.
#pragma once

#include "companions/net/endpoint.h"
#include "companions/net/event_loop.h"

#include <span>
#include <string_view>

namespace orva::net {

struct UdpOptions {
  bool sharesPort = false; // other sockets may bind it too, as for a multicast group
  bool logsFailure = true; // off while looking for a free port
};

class UdpSocket {
 public:
  using ReceiveHandler = std::function<void(std::string_view datagram, const Endpoint& sender)>;
  struct State;

  // Returns null when the port or the address can't be had.
  static std::unique_ptr<UdpSocket> Open(EventLoop& loop, const Endpoint& local, UdpOptions options = {});
  explicit UdpSocket(std::shared_ptr<State> state) : state(std::move(state)) {}
  ~UdpSocket();
  UdpSocket(const UdpSocket&) = delete;
  UdpSocket& operator=(const UdpSocket&) = delete;

  uint16_t Port() const;
  // These two are for IPv4. `adapter` is a numeric address; an empty one leaves the choice to the routing table.
  bool JoinGroup(const std::string& group, const std::string& adapter);
  bool SetMulticastRoute(const std::string& adapter, int timeToLive);

  void Receive(ReceiveHandler onDatagram); // once; it goes on until the socket is destroyed
  bool Send(const Endpoint& to, std::string_view datagram);
  // Returns how many datagrams are done with. The first that the kernel has no capacity for ends the call; what it
  // refuses, as while there is no route, is lost and sets `isRefused`.
  size_t Send(const Endpoint& to, std::span<const std::string_view> datagrams, bool& isRefused);

 private:
  std::shared_ptr<State> state;
};

} // namespace orva::net
