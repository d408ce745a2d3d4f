// A connection to a peer has webrtcbin in its pipeline, and exchanges the descriptions.
//
// webrtcbin is told that every section is usable and goes both ways. What really flows is decided by which tracks are
// linked to its pads, so a sender may start and stop without a new offer.
#pragma once

#include "companions/webrtc/bin_internals.h"
#include "companions/webrtc/data_channel.h"
#include "companions/webrtc/ice.h"
#include "companions/webrtc/sdp.h"
#include "companions/webrtc/webrtc.h"
#include "engine/network/call/pipeline.h"

namespace orva::webrtc {

// A connection is used on its loop's thread, where the handlers run too. They must not destroy it.
class Connection {
 public:
  struct Handlers {
    std::function<void(const std::string& candidate)> onCandidate;
    net::Task onConnected; // once, and before the next two: the peer has the certificate that it announced
    // Packets of a section have begun to come. They wait until `release` is called.
    std::function<void(size_t section, GstPad* pad, net::Task release)> onSourcePad;
    std::function<void(std::shared_ptr<DataChannel>)> onChannel;
    std::function<void(const char* reason)> onFailed;
  };

  static bool IsAvailable(); // starts GStreamer; false with a log line

  Connection(net::EventLoop& loop, const IceServers& iceServers, Handlers handlers);
  void Stop();

  // Each of these three fails with a log line. An offer has at least the sections of the one before.
  std::optional<std::string> MakeOffer(uint32_t sessions);
  bool TakeAnswer(const Description& answer);
  std::optional<std::string> AnswerOffer(const Description& offer);
  bool AwaitsAnswer() const { return awaitsAnswer; }
  void AddCandidate(std::string_view candidate, size_t section);
  void SeekPath() { webrtc::SeekPath(webrtcbin, local, remote); } // call it while nothing reaches the peer

  const Description& Local() const { return local; }
  const Description& Remote() const { return remote; } // has no sections before the peer's first description
  const BinInternals& Internals() const { return internals; }
  call::Pipeline& GetPipeline() { return pipeline; }

  // Returns null when it fails. With an id, which needs a connection without descriptions, the peer is not told.
  std::shared_ptr<DataChannel> OpenChannel(const char* label, std::optional<int> id = std::nullopt);

 private:
  class PadGate;

  void WatchTransport();
  void WatchPadsAndChannels();
  // Returns the SHA-256 of the certificate that the peer has shown in the handshake, in hexadecimal. It is empty before
  // that.
  std::string PeerFingerprint() const;
  bool Authenticate();

  void AddAnsweringSection(const Description& offer);
  void AddTransceiver(Section section);
  bool Describe(bool isOffer);
  bool SetDescription(const char* action, bool isOffer, const Description& description);
  bool SetRemote(const Description& description, bool isOffer);
  std::string FormatForPeer() const;

  const Handlers handlers;
  const Mailbox mailbox;
  const std::shared_ptr<ChannelInbox> inbox = std::make_shared<ChannelInbox>();
  const std::shared_ptr<PadGate> gate;
  call::Pipeline pipeline;
  GstElement* const webrtcbin;
  BinInternals internals;
  const uint32_t origin;
  Description local, remote;
  std::string role; // ours in DTLS, which lasts for the call, whoever offers: "active" or "passive"
  uint32_t version = 0, candidateCount = 0;
  bool awaitsAnswer = false, isAuthenticated = false;
};

} // namespace orva::webrtc
