// RTP goes to a viewer in one of these ways: inside a TCP connection, or over UDP.
#pragma once

#include "companions/net/udp.h"
#include "engine/network/rtp/rtp_packager.h"
#include "engine/network/viewers.h"

#include <map>

namespace orva::network {

inline constexpr int MulticastTimeToLive = 16;

struct RtpFeed {
  RtpFeed(Session& session, std::unique_ptr<RtpPackager> owned) : packager(*owned), fanOut(session, std::move(owned)) {}

  const RtpPackager& packager;
  FanOut fanOut;
};

struct RtpRoute {
  uint16_t data = 0, reports = 0; // channels or ports; equal: no reports
};
struct RtpRoutes {
  std::map<uint32_t, RtpRoute> media; // that the viewer takes
  bool isRaw = false;                 // the payloads alone
};

// Says when a viewer gets sender reports: one before its first packet, a few more soon after, since some players ignore
// one that early, and then one every few seconds.
class ReportSchedule {
 public:
  bool TakeDue(int64_t time);

 private:
  std::optional<int64_t> last;
  int64_t period = 0;
};

// The connection's owner calls Flush when it has drained.
class InterleavedViewer : public SocketViewer {
 public:
  InterleavedViewer(RtpFeed& feed, net::TcpConnection& connection, RtpRoutes routes);

 private:
  bool IsReady() const override { return connection.UnsentBytes() == 0; }
  void Write(const SharedChunk& chunk) override;

  const RtpPackager& packager;
  net::TcpConnection& connection;
  const RtpRoutes routes;
  ReportSchedule schedule;
  std::string own; // what only this viewer gets; kept for its capacity
};

struct RtpSockets {
  // The sockets have an even port and the next. Returns nothing, with a log line, when there are none.
  static std::optional<RtpSockets> Open(net::EventLoop& loop, const std::string& address);
  bool SetMulticastRoute(const std::string& adapter, int timeToLive) const {
    return data->SetMulticastRoute(adapter, timeToLive) && reports->SetMulticastRoute(adapter, timeToLive);
  }

  std::unique_ptr<net::UdpSocket> data, reports;
};

class RtpUdpViewer : public DatagramViewer {
 public:
  RtpUdpViewer(RtpFeed& feed, net::EventLoop& loop, const RtpSockets& sockets, std::string address, RtpRoutes routes);

 private:
  void Split(const Chunk& chunk, std::vector<std::string_view>& datagrams) override;
  size_t Send(const Chunk& chunk, std::span<const std::string_view> datagrams, bool& isRefused) override;

  const RtpPackager& packager;
  const RtpSockets& sockets;
  const std::string address;
  const RtpRoutes routes;
  ReportSchedule schedule;
};

} // namespace orva::network
