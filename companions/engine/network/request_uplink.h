// A RequestUplink is the base of uplinks that make requests in the form of HTTP, with a Basic or Digest login.
#pragma once

#include "companions/engine/network/rtsp/rtsp_reader.h"
#include "companions/engine/network/tcp_uplink.h"

namespace orva::network {

class RequestUplink : public TcpUplink {
 protected:
  RequestUplink(const UplinkSettings& settings, uint16_t defaultPort, const char* version)
      : TcpUplink(settings, defaultPort), version(version), authorizer(settings.account) {}

  // Sends the head and the body; a Content-Length is added unless the headers have one.
  bool SendRequest(const std::string& method, const std::string& target, net::Headers headers, std::string_view body);
  // Waits for the response, and asks again with the login after a 401. Returns nothing, with a log line, unless it is a
  // success.
  std::optional<RtspMessage> Ask(const std::string& method, const std::string& target, const net::Headers& headers,
                                 std::string_view body = {});

 private:
  bool ReceiveResponse();

  const std::string version;
  net::Authorizer authorizer;
  RtspReader reader;
  uint32_t sequence = 0;
};

} // namespace orva::network
