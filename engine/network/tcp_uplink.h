// A TcpUplink is an uplink on a plain TCP connection: as it is for a bare stream, or as the base of a protocol.
#pragma once

#include "engine/network/publisher.h"

namespace orva::network {

class TcpUplink : public Uplink {
 public:
  TcpUplink(const UplinkSettings& settings, uint16_t defaultPort);

  bool Connect() override;
  bool Write(const Chunk& chunk) override { return Send(chunk.bytes) && Idle(); }
  bool Idle() override; // discards what the server sends, and notices when it has gone

 protected:
  bool Send(std::string_view bytes) { return socket.Send(bytes) || Fail(socket.ErrorText()); }
  bool Fail(const std::string& reason) const; // logs it and returns false

  const UplinkSettings& settings;
  const uint16_t port;
  net::BlockingTcp socket;
};

} // namespace orva::network
