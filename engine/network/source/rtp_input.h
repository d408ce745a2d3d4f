// An RtpInput receives the media of an RTP session. RtspInput asks a server for them, and SdpInput is told their ports
// by a file.
#pragma once

#include "companions/net/blocking_udp.h"
#include "companions/net/sender_filter.h"
#include "engine/network/source/input.h"
#include "engine/network/source/rtp_medium.h"

namespace orva::source {

// How one medium is received: on two channels inside a connection, or on two ports.
struct MediumRoute {
  std::unique_ptr<RtpMedium> medium;
  std::string url = {};                              // that requests name the medium by
  std::optional<uint8_t> channels[2] = {};           // of the packets and the reports, inside the connection
  std::unique_ptr<net::BlockingUdp> sockets[2] = {}; // the same over UDP
  net::Endpoint peers[2] = {};                       // the sender's ends of those, where they are known
  net::SenderFilter senders[2] = {};                 // who may send to those
  uint32_t ssrc = 0;             // admits packets from any address, as no stranger knows it; 0: not known
  std::vector<int> streams = {}; // the input's numbers of the medium's streams
};

class RtpInput : public NetworkInput {
 public:
  const std::vector<StreamInfo>& Streams() const override { return streams; }
  void SetEstablished() override { deadline = Clock::time_point::max(); }
  Ticks ProbeTime(Ticks forFormats) const override;
  int32_t EndStatus() const override { return hasHadTooMuch ? network_status::TooMuchData : 0; }

 protected:
  explicit RtpInput(const InputRequest& request) : request(request) {}

  bool Fail(const std::string& reason) const; // logs it, unless the input has been closed, and returns false
  std::unique_ptr<RtpMedium> OpenMedium(const SdpMedium& medium, bool isOrdered);
  void BeginSession(); // all routes are set up
  bool TakeReady(InputPacket& packet);
  bool TakeInterleaved(uint8_t channel, std::string_view packet); // false: more waits than is sane
  // Waits until there is something to read, a missing datagram is given up, or a moment has passed. Takes what the
  // sockets have. Returns whether the other descriptor, if there is one, has something, too.
  bool Wait(std::optional<int> other);
  bool HasMedia() const; // any packet has come so far

  const InputRequest request;
  network::PeerTimes times; // before what refers to it
  std::vector<MediumRoute> routes;
  Clock::time_point deadline = Clock::time_point::max(); // for a sender that sends nothing useful
  Clock::time_point lastHeard = {};                      // of the sender
  bool hasHadTooMuch = false;

 private:
  const MediumRoute* RouteOf(int stream) const;
  bool MayHaveMoreStreams() const;
  int TakeNumberFor(StreamKind kind);
  void UpdateStreams();
  void TakeFromSocket(MediumRoute& route, size_t which);

  int session = 0;
  std::vector<StreamInfo> streams; // never fewer: packets of an earlier session may still carry their numbers
};

} // namespace orva::source
