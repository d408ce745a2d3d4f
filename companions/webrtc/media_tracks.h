// Has the video and audio tracks of a call, between the link and the pads of its connection.
#pragma once

#include "companions/webrtc/connection.h"
#include "engine/network/call/tracks.h"

#include <map>
#include <mutex>

namespace orva::webrtc {

// The tracks are used on their loop's thread, and destroyed after the connection has stopped.
class MediaTracks final : private call::CallOutlet {
 public:
  // `onSenderChanged` runs on the loop.
  MediaTracks(net::EventLoop& loop, Connection& connection, std::shared_ptr<call::CallLink> link,
              net::Task onSenderChanged);
  ~MediaTracks() override;

  void Update(); // call it after each exchange of descriptions
  void AddIncoming(size_t section, GstPad* pad, net::Task release);
  uint64_t VideoBytesSent() const { return videoBytesSent; }

 private:
  struct TrackId {
    uint32_t session;
    bool isVideo;
    auto operator<=>(const TrackId&) const = default;
  };
  struct Outgoing {
    std::unique_ptr<call::OutgoingTrack> track;
    bool isWanted = false; // the peer wants to receive it
  };

  void OnSessions(const std::vector<call::SessionFormat>& sessions) override;
  void OnPacket(const call::MediaPacket& packet) override;

  TrackId IdOf(size_t section) const;
  void UpdateOutgoing(size_t section);
  bool HasAllIncoming() const;
  void Announce();

  Connection& connection;
  const std::shared_ptr<call::CallLink> link;
  const net::Task onSenderChanged;
  const Mailbox mailbox;
  net::Timer announceTimer;
  std::multimap<TrackId, std::unique_ptr<call::IncomingTrack>> incoming; // one more whenever the peer changes its SSRC
  std::vector<net::Task> heldPads;
  std::atomic<uint64_t> videoBytesSent = 0;

  std::mutex lock; // guards the outgoing tracks against the sender's threads; only the loop changes them
  std::map<TrackId, Outgoing> outgoing;
};

} // namespace orva::webrtc
