// An SrtSource is one connection over SRT, whose bytes libavformat reads. libavformat's own SRT protocol accepts every
// handshake.
#pragma once

#include "engine/network/source/input.h"
#include "engine/network/srt/srt_socket.h"
#include "engine/source/byte_source.h"

#include <array>

namespace orva::source {

class SrtSource {
 public:
  SrtSource(const InputRequest& request, uint32_t latencyMs) : request(request), latencyMs(latencyMs) {}

  ByteSource& Bytes() { return bytes; }       // of which the first connects
  int32_t Refusal() const { return refusal; } // a network_status, or 0

 private:
  using Interrupt = ByteSource::Interrupt;

  int Read(std::span<uint8_t> out, const Interrupt& isInterrupted);
  bool Connect(const Interrupt& isInterrupted);
  bool Call(const net::Url& url, const Interrupt& isInterrupted);
  bool Accept(const net::Url& url, const Interrupt& isInterrupted);
  bool Configure(network::SrtSocket& socket, const net::Url& url) const;

  const InputRequest& request;
  const uint32_t latencyMs;    // 0: libsrt's default
  const network::SrtCall call; // ends after the connection
  std::optional<network::SrtSocket> socket;
  std::array<uint8_t, 1456> datagram; // libsrt's longest
  std::span<const uint8_t> rest;      // of it
  int32_t refusal = 0;
  ByteSource bytes{[this](std::span<uint8_t> out, const Interrupt& isInterrupted) { return Read(out, isInterrupted); }};
};

} // namespace orva::source
