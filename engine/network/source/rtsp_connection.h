// An RtspConnection is a viewer's connection to an RTSP server: plain, inside TLS, or in an HTTP tunnel, where the
// replies come as the body of a GET, and the requests go as that of a POST. Receiving and the named properties use it.
#pragma once

#include "companions/net/url.h"
#include "engine/api/network_source.h"
#include "engine/network/rtsp/requester.h"

namespace orva::source {

class RtspConnection {
 public:
  RtspConnection(const net::Url& url, RtspTransport transport, net::AbortCheck isAborted);

  bool Connect(); // false with a reason in ErrorText
  std::string ErrorText() const { return fault.empty() ? requester.ErrorText() : fault; }
  std::string PeerAddress() const { return AddressOfPeer(*socket); }
  network::Requester& Requests() { return requester; }
  net::BlockingTcp& Socket() { return *socket; } // for what comes between the replies
  bool Send(std::string_view bytes);             // between the requests
  bool IsSecure() const { return url.scheme == "rtsps"; }

  const std::string target;  // the URL without its login, for requests
  bool mayBeInternal = true; // else it asks nothing of a server that only this machine or its network can reach

 private:
  bool IsTunnelled() const { return transport == RtspTransport::HttpTunnel && !IsSecure(); }
  bool OpenTunnel();
  bool OpenTunnelInput();
  bool ConnectSocket(net::BlockingTcp& to);
  static std::string AddressOfPeer(const net::BlockingTcp& socket);

  const net::Url url;
  const RtspTransport transport;
  const net::AbortCheck isAborted;
  const std::unique_ptr<net::BlockingTcp> socket;
  std::unique_ptr<net::BlockingTcp> tunnelInput;     // takes what we send
  size_t tunnelBytes = 0;                            // that it may still take
  net::HeaderField cookie = {"x-sessioncookie", ""}; // of both its connections
  std::string fault;                                 // of the tunnel or the server
  network::Requester requester;
};

} // namespace orva::source
