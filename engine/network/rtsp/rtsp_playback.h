// These are the streams that an RTSP server offers, and what one client has set up of them.
#pragma once

#include "engine/network/rtsp/host_requests.h"
#include "engine/network/rtsp/rtsp_reader.h"
#include "engine/network/sender.h"

namespace orva::network {

struct RtspStream : RtpFeed {
  using RtpFeed::RtpFeed;

  uint32_t MediumCount() const { return uint32_t(packager.Sources().size()); } // also the number of the back channel
  RtpRoute MulticastRoute(uint32_t medium) const;

  uint16_t multicastPort = 0;            // 0: no multicast
  std::weak_ptr<SocketViewer> multicast; // sends while any client plays it
};

class RtspPlayback;

// The connections of a server share this.
struct RtspService {
  std::string Describe(const RtspStream& stream, const net::HttpRequest& request, bool withBackChannel) const;

  const SenderContext context;
  const bool isTransportStream;
  std::deque<RtspStream> streams = {}; // by index of the session
  RtpSockets sockets = {};
  std::multimap<std::string, RtspPlayback*> udpPeers = {}; // by the text of their endpoints
  uint32_t talkers = 0;
};

// An RtspPlayback is what one client has set up of one stream. RTSP calls this a session, too.
class RtspPlayback {
 public:
  RtspPlayback(RtspService& service, RtspStream& stream, net::TcpConnection& connection)
      : stream(stream), service(service), connection(connection) {}
  ~RtspPlayback();

  // Returns the Transport field of the response, which is empty when the transport is refused.
  std::string SetUp(uint32_t medium, const Transport& transport);
  std::string RtpInfo(const std::string& baseUrl) const;
  void Play();
  void Pause();
  bool IsPlaying() const { return isPlaying; }
  // Such a client needs no keep-alive: its connection fails when it stops reading.
  bool IsPlayingInterleaved() const { return viewer && kind == Transport::Kind::Interleaved; }

  void OnFrame(uint8_t channel, std::string_view packet);
  void OnDatagram(uint16_t port, std::string_view packet);
  void OnDrained();

  RtspStream& stream;
  std::chrono::steady_clock::time_point lastDatagram;

 private:
  void JoinMulticast();

  RtspService& service;
  net::TcpConnection& connection;
  std::optional<Transport::Kind> kind; // of the media; the back channel has its own
  RtpRoutes routes;
  std::shared_ptr<SocketViewer> viewer;
  std::optional<BackChannel> backChannel;
  Transport backTransport;
  bool isPlaying = false;
};

} // namespace orva::network
