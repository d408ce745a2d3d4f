// CallMedia has the media of one call: what we have told the peer, and a stream each for audio and video. It belongs to
// the phone's thread.
#pragma once

#include "companions/sip/negotiation.h"

#include <array>
#include <atomic>
#include <chrono>
#include <utility>

namespace orva::sip {

class RtpStream;

// Starts GStreamer, which may take seconds at its first use on a machine.
bool PrepareMedia();

class CallMedia final : call::CallOutlet {
 public:
  // Binds the ports. Returns null when that fails.
  static std::unique_ptr<CallMedia> Open(const std::string& address, const MediaFormat& format,
                                         std::shared_ptr<call::CallLink> link);
  ~CallMedia() override;

  std::string Offer();
  bool TakeAnswer(std::string_view sdp); // false: nothing is agreed
  std::optional<std::string> Answer(const SessionDescription& offer);
  // Call this after each offer and answer, once the peer is known to have both: it would lose an earlier key frame.
  void StartSending();

  void Poll(); // several times a second
  std::chrono::steady_clock::time_point LastHeard() const;

 private:
  struct Medium {
    Source source;
    std::unique_ptr<RtpStream> stream;
    std::optional<Agreement> agreement;
    std::atomic<bool> isSenderFit = false; // the running sender encodes what was agreed
  };
  using Agreements = std::array<std::optional<Agreement>, 2>; // audio, video

  CallMedia(const std::string& address, std::shared_ptr<call::CallLink> link);
  std::string Describe(SessionDescription description);
  bool Apply(const Agreements& agreements);
  void AnnounceIncoming();
  void Disconnect();

  void OnSessions(const std::vector<call::SessionFormat>& sessions) override;
  void OnPacket(const call::MediaPacket& packet) override;

  const std::shared_ptr<call::CallLink> link;
  Origin origin;
  SessionDescription ours;
  std::array<Medium, 2> media; // audio, video; changed only while the link is disconnected
  bool isConnected = false;
  std::array<std::optional<RtpFormat>, 2> incoming; // as the link knows them; a hold changes nothing
};

} // namespace orva::sip
