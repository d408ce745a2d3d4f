// A link is where the media of a call meet the engine. Each WebRTC peer and each SIP phone has one, which it shares
// with the sender and the receiver that the host makes from it. All three come and go in any order, and one link serves
// call after call.
//
//   session -> the engine's sender -> Send    | CallLink | CallOutlet -> RTP
//   RTP     -> Deliver                        |          | the engine's source -> client
//
// Every method may be called on any thread, and none of the link's waits for the network or for the host.
#pragma once

#include "engine/api/media_types.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace orva::call {

struct VideoFormat {
  uint32_t fourCc = 0;
  uint32_t width = 0, height = 0, bitRate = 0; // 0 in an incoming track: the source reads the bitstream
  double frameRate = 0;

  bool operator==(const VideoFormat&) const = default;
};

struct AudioFormat {
  uint32_t code = audio::Pcm; // PCM is little-endian here, whatever it is on the wire
  PcmFormat pcm;              // what the codec decodes to

  bool operator==(const AudioFormat&) const = default;
};

// A session is a pair of tracks. Sessions are numbered by their place; one that is not sent or received has neither
// track.
struct SessionFormat {
  std::optional<VideoFormat> video;
  std::optional<AudioFormat> audio;

  bool operator==(const SessionFormat&) const = default;
};

// A packet has a whole frame of video in Annex B, or a block of audio. The bytes are valid during the call that passes
// them.
struct MediaPacket {
  uint32_t session = 0;
  bool isVideo = false, isKeyFrame = false;
  int64_t time = 0; // ticks, near the steady clock; common to both tracks of a session. We send no B-frames.
  std::span<const uint8_t> data;
};

// An outlet is the call's side of what is sent.
class CallOutlet {
 public:
  virtual ~CallOutlet() = default;
  // This is called when the sender has started, or has stopped and has no sessions any more. Connect also calls it,
  // with the present state.
  virtual void OnSessions(const std::vector<SessionFormat>& sessions) = 0;
  virtual void OnPacket(const MediaPacket& packet) = 0;
};

// An inbox holds what one receiver gets of one call: the running one, or else the next. Only one thread may use it.
class CallInbox {
 public:
  struct Arrival {
    std::shared_ptr<const std::vector<SessionFormat>> sessions; // as they were then; another object after a change
    MediaPacket packet;                                         // valid until the next Take
  };
  enum class Result { Taken, NothingYet, CallEnded };

  virtual ~CallInbox() = default;
  // Video begins with a key frame, and goes on with one after the receiver has fallen behind.
  virtual Result Take(std::chrono::milliseconds longestWait, Arrival* arrival) = 0;
};

class CallLink : public std::enable_shared_from_this<CallLink> {
 public:
  // ---- For the call
  virtual std::vector<SessionFormat> OutgoingSessions() const = 0; // empty while no sender runs
  // Null disconnects, and the outlet is not called after that has returned. Video resumes at a key frame, which is
  // asked for. The outlet must not call this itself.
  virtual void Connect(CallOutlet* outlet) = 0;
  virtual void RequestKeyFrame(uint32_t session) = 0; // asks the sender's encoder, but not too often

  // The call announces its negotiated tracks before it delivers their packets, again when they change, and none when it
  // ends.
  virtual void SetIncomingSessions(const std::vector<SessionFormat>& sessions) = 0;
  virtual void Deliver(const MediaPacket& packet) = 0; // copies the packet, or drops it without a receiver
  // Expires with the call that is running; without one it has expired.
  virtual std::weak_ptr<const void> RunningCall() = 0;
  // Is set once packets of video have come in this call, even without a key frame. The reference is valid as long as
  // the link.
  virtual std::atomic<bool>& HasVideoBegun() = 0;
  // The link calls `askPeer` on a receiver's thread when the receiver joins a running call, has fallen behind, or has
  // had no key frame for some seconds. Once null has been set, no such call runs any more.
  virtual void SetKeyFrameNeeded(std::function<void(uint32_t session)> askPeer) = 0;

  // ---- For the engine's sender, of which one runs at a time
  enum class Outcome { Sent, Dropped, NoCall };
  virtual bool StartSending(std::vector<SessionFormat> sessions) = 0; // false: another one runs
  virtual void StopSending() = 0;
  virtual Outcome Send(const MediaPacket& packet) = 0;
  virtual bool TakeKeyFrameRequest(uint32_t session) = 0; // call it before each frame is encoded

  // ---- For the engine's sources
  virtual std::unique_ptr<CallInbox> OpenInbox() = 0;

  virtual ~CallLink() = default;
};

std::shared_ptr<CallLink> MakeCallLink();

} // namespace orva::call
