// An announcer is the device's side of WS-Discovery: it sends a Hello to every new adapter, answers probes, and sends a
// Bye at the end.
#pragma once

#include "companions/net/adapters.h"
#include "companions/net/udp.h"
#include "companions/onvif/discovery/messages.h"

namespace orva::onvif {

// It lives on the loop's thread. If the discovery port can't be had, that is logged and the device stays hidden.
class Announcer {
 public:
  Announcer(net::EventLoop& loop, Announcement device);
  ~Announcer();

 private:
  void FollowAdapters();
  void Answer(std::string_view datagram, const net::Endpoint& sender);
  void Multicast(const net::Adapter& adapter, std::string (*make)(const Announcement&, Sequence));
  Announcement At(const net::Adapter& adapter) const;

  const Announcement device;
  net::EventLoop& loop;
  std::unique_ptr<net::UdpSocket> socket;
  net::Timer adapterCheck;
  std::vector<net::Adapter> adapters; // those on which the device is served
  Sequence sequence;
};

} // namespace orva::onvif
