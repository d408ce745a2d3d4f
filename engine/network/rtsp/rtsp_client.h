// An RtspClient is one client's connection to the RTSP server. What the client has set up ends with it.
#pragma once

#include "engine/network/client_list.h"
#include "engine/network/rtsp/rtsp_playback.h"

namespace orva::network {

class RtspClient : public Client {
 public:
  RtspClient(RtspService& service, std::unique_ptr<net::TcpConnection> connection);

  // This is the second half of a tunnel, which brings the requests. It may be replaced at any time.
  void AttachTunnel(std::unique_ptr<net::TcpConnection> input, std::string_view received);
  const std::string& Address() const { return connection->Remote().address; }
  bool IsOverdue(Clock::time_point now) const override;

 private:
  // A request's URL and Session field refer to these.
  struct Target {
    RtspStream* stream = nullptr;
    std::optional<uint32_t> medium;
    RtspPlayback* playback = nullptr;
  };
  using Answer = std::optional<net::HttpResponse>; // nothing: it is sent elsewhere

  void OnData(std::string_view bytes);
  void OnTunnelData(std::string_view text);
  void OnDrained();
  void Process();
  Answer Handle(RtspMessage& message);
  Answer CheckAccess();
  Target FindTarget() const;
  bool WantsBackChannel() const;
  std::string BaseUrl(const RtspStream& stream) const;
  void Respond(net::HttpResponse response);
  void Refuse(int status);

  Answer Describe(const Target& target);
  Answer SetUp(const Target& target);
  Answer Play(const Target& target);
  Answer Pause(const Target& target);
  Answer TearDown(const Target& target);
  Answer PassParameters(const Target& target);

  RtspService& service;
  const std::unique_ptr<net::TcpConnection> connection;
  std::unique_ptr<net::TcpConnection> tunnel;
  TunnelDecoder decoder;
  RtspReader reader;
  ReplyMeter replies;
  net::Authenticator authenticator{"Orva", net::Authenticator::Scope::Connection};
  net::HttpRequest request;                                       // the one being answered
  std::string sessionId;                                          // that it names, or that it has created
  std::map<std::string, std::unique_ptr<RtspPlayback>> playbacks; // by the identifier of their RTSP session
  Clock::time_point lastHeard = Clock::now();
  std::optional<Clock::time_point> incompleteSince;
  int refusedLogins = 0;
  bool isLoggedIn = false, awaitsHost = false, isClosing = false;
};

} // namespace orva::network
