// Connects in place of a library that can't choose its local address, nor tell a lost peer that its connection is over:
// the library connects to the relay on loopback, and the relay, on a thread of its own, to the server. A relay serves
// one connection at a time, and only this process: any other on the machine can find the port.
#pragma once

#include "companions/net/blocking_tcp.h"

#include <atomic>
#include <thread>

namespace orva::net {

class TcpRelay {
 public:
  // Of each of the two sockets between the library and the relay. With more, a slow server would hold up nobody.
  static constexpr int BufferBytes = 32 << 10;

  TcpRelay(std::string host, uint16_t port, std::string adapter, Milliseconds timeout,
           std::shared_ptr<LostPeer> lostPeer);
  ~TcpRelay(); // passes on what it has received, if the server takes it at once

  uint16_t Port() const { return localPort; } // 0: there is no relay

 private:
  void Serve();
  void Relay(BlockingTcp& client, BlockingTcp& server);

  const std::string host, adapter;
  const uint16_t port;
  const Milliseconds timeout;
  const std::shared_ptr<LostPeer> lostPeer;
  std::atomic<bool> isStopping = false;
  int listener;
  uint16_t localPort = 0;
  std::thread thread;
};

} // namespace orva::net
