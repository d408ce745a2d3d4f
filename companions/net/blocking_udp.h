// This is a socket for datagrams that is polled by its owner's thread. Those of an event loop are in udp.h.
#pragma once

#include "companions/net/endpoint.h"

#include <memory>
#include <string_view>

namespace orva::net {

class BlockingUdp {
 public:
  // Returns null when the port can't be had. An address that is a multicast group is joined, and its port is shared.
  // With `adapter`, an IPv4 address, a group is joined there.
  static std::unique_ptr<BlockingUdp> Open(const Endpoint& local, const std::string& adapter = "");
  // Returns an even port and the next, as RTP has them, or two nulls.
  static std::pair<std::unique_ptr<BlockingUdp>, std::unique_ptr<BlockingUdp>> OpenPair(const std::string& address);
  explicit BlockingUdp(int descriptor) : descriptor(descriptor) {}
  ~BlockingUdp();
  BlockingUdp(const BlockingUdp&) = delete;
  BlockingUdp& operator=(const BlockingUdp&) = delete;

  struct Datagram {
    std::string_view bytes;
    std::string_view sender; // the bytes of its address, to compare
    uint16_t port = 0;       // from which it has sent
  };
  std::optional<Datagram> Receive(); // doesn't wait; what it returns is valid until the next call
  void Send(const Endpoint& to, std::string_view datagram); // may be lost
  uint16_t Port() const;
  int Descriptor() const { return descriptor; }

 private:
  const int descriptor;
  sockaddr_storage from = {};
  std::string buffer;
};

} // namespace orva::net
