// RTSP clients send these to the host: properties, PTZ commands, and audio on the back channel.
#pragma once

#include "companions/net/http_message.h"
#include "engine/network/host_thread.h"

namespace orva::network {

// These two call the host. The bodies are of the type text/parameters.
// The body has a name on each line; the response has "name: value" for each.
net::HttpResponse GetParameters(const NetworkServerCallbacks& host, uint32_t session, std::string_view body);
// The body has "name: value" on each line. A number as name with "pan.tilt.zoom", in millionths, as value is a PTZ
// command.
net::HttpResponse SetParameters(const NetworkServerCallbacks& host, uint32_t session, std::string_view body);

// A BackChannel is G.711 from one talker, as ONVIF defines it.
class BackChannel {
 public:
  static constexpr char Feature[] = "www.onvif.org/ver20/backchannel";
  static constexpr char Description[] = "m=audio 0 RTP/AVP 0\r\na=rtpmap:0 PCMU/8000\r\na=sendonly\r\n";

  BackChannel(HostThread& host, uint32_t session, uint32_t client) : host(host), session(session), client(client) {}

  void Receive(std::string_view rtpPacket);

 private:
  HostThread& host;
  const uint32_t session, client;
  std::optional<uint32_t> lastTimestamp;
  int64_t samples = 0; // from the first packet to the last
};

} // namespace orva::network
