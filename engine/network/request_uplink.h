// A RequestUplink is the base of uplinks that make requests in the form of HTTP, with a Basic or Digest login.
#pragma once

#include "engine/network/rtsp/requester.h"
#include "engine/network/tcp_uplink.h"

namespace orva::network {

class RequestUplink : public TcpUplink {
 protected:
  RequestUplink(const UplinkSettings& settings, uint16_t defaultPort, const char* version)
      : TcpUplink(settings, defaultPort), requester(socket, version, settings.account, settings.timeout) {
    requester.mayLogIn = settings.HasLogin();
    requester.reconnect = [this](const RtspReply&) { return TcpUplink::Connect(); };
  }

  // Doesn't wait for the response.
  bool SendRequest(const std::string& method, const std::string& target, net::Headers headers, std::string_view body) {
    return requester.Send(method, target, std::move(headers), body) || Fail(socket.ErrorText());
  }
  // Returns nothing, with a log line, unless the response is a success.
  std::optional<RtspReply> Ask(const std::string& method, const std::string& target, const net::Headers& headers,
                               std::string_view body = {}) {
    RtspReply reply = requester.Ask(method, target, headers, body);
    if (reply.IsSuccess()) return reply;
    Fail(reply.status ? method + " is refused with status " + std::to_string(reply.status) : requester.ErrorText());
    return std::nullopt;
  }

 private:
  Requester requester;
};

} // namespace orva::network
