// All senders that connect out have this in common: a thread that writes, behind a bounded backlog, and reconnects.
#pragma once

#include "companions/net/blocking_tcp.h"
#include "engine/network/fan_out.h"
#include "engine/network/libav_network.h"
#include "engine/network/sender.h"

namespace orva::network {

// An Uplink is one connection to the server. It lives on the publisher's thread, which may outlast the sender by a name
// lookup, so it keeps copies of what it needs. Failures are logged.
class Uplink {
 public:
  virtual ~Uplink() = default; // says goodbye
  virtual bool Connect() = 0;
  virtual bool Write(const Chunk& chunk) = 0;
  virtual bool Idle() { return true; } // about once a second, while there is nothing to write
};

struct UplinkSettings : SenderSettings {
  std::vector<Track> tracks;
  net::AbortCheck isAborted; // every wait ends as soon as it is true
  std::shared_ptr<net::LostPeer> lostPeer = std::make_shared<net::LostPeer>();
};

struct PublisherSetup {
  std::unique_ptr<Packager> packager;                                         // null: the start is refused
  std::function<std::unique_ptr<Uplink>(const UplinkSettings&)> createUplink; // the settings outlive the uplink
  bool startsWithoutServer = false;
};
std::unique_ptr<Sender> CreatePublisher(const SenderContext& context, PublisherSetup setup);

// Makes an uplink through one of libavformat's protocols.
std::unique_ptr<Uplink> CreateLibavUplink(const UplinkSettings& settings, std::string url, LibavOptions options);

} // namespace orva::network
