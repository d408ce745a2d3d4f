// This is a socket for datagrams that is polled by its owner's thread. Those of an event loop are in udp.h.
#pragma once

#include "companions/net/endpoint.h"
#include "companions/net/url.h"

#include <chrono>
#include <memory>
#include <string_view>

namespace orva::net {

// Lets routers divide the datagrams of an IPv4 socket. By itself it forbids that, and gets a message where one is too
// long for a network on the way. Many a firewall drops those, and so a VPN that has less room loses all long datagrams.
void AllowFragments(int descriptor);

class BlockingUdp {
 public:
  // Returns null when the port can't be had. An address that is a multicast group is joined, and its port is shared.
  // With `adapter`, a numeric address, it is joined there alone, and else on each, also on those that come up later.
  // With `sender`, a numeric address, nothing comes from others in the group, and some groups need one.
  static std::unique_ptr<BlockingUdp> Open(const Endpoint& local, const std::string& adapter = "",
                                           const std::string& sender = "");
  // Opens the port to which others send, where they name `address`: a group, or any address of this machine. The sender
  // may be a host name here, or "0.0.0.0" for any. One that can't be found is refused.
  static std::unique_ptr<BlockingUdp> Listen(const std::string& address, uint16_t port, const std::string& adapter,
                                             const std::string& sender = "");
  // The same as a URL has it: "udp://group:port", or "udp://sender@group:port".
  static std::unique_ptr<BlockingUdp> Listen(const Url& stream, const std::string& adapter);
  // Returns an even port and the next, as RTP has them, or two nulls.
  static std::pair<std::unique_ptr<BlockingUdp>, std::unique_ptr<BlockingUdp>> OpenPair(const std::string& address);
  BlockingUdp(int descriptor, const Endpoint& local, const std::string& adapter, const std::string& sender)
      : descriptor(descriptor), local(local), adapter(adapter), sender(sender) {}
  ~BlockingUdp();
  BlockingUdp(const BlockingUdp&) = delete;
  BlockingUdp& operator=(const BlockingUdp&) = delete;

  struct Datagram {
    std::string_view bytes;
    std::string_view sender; // the bytes of its address, to compare
    uint16_t port = 0;       // from which it has sent
    uint32_t adapter = 0;    // on which it has come: the system's number
  };
  std::optional<Datagram> Receive(); // doesn't wait; what it returns is valid until the next call
  void Send(const Endpoint& to, std::string_view datagram); // may be lost
  uint16_t Port() const;
  int Descriptor() const { return descriptor; }

 private:
  bool JoinGroup();

  const int descriptor;
  const Endpoint local;
  const std::string adapter, sender;
  std::chrono::steady_clock::time_point lastSign; // a datagram, or the latest join
  sockaddr_storage from = {};
  std::string buffer;
};

} // namespace orva::net
