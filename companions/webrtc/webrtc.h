// Provides a WebRTC room in which members find each other, and a peer that logs in to one and holds a call with one
// member at a time. The messages are described in docs/formats/webrtc_room.md.
//
// Every method may be called on any thread, also from a listener. Each object calls its listener on a thread that does
// nothing else, in the order of the events, so a listener may take its time. The listener owns the object.
#pragma once

#include "engine/api/call_link.h"

#include <string>

namespace orva::webrtc {

using MemberId = int32_t; // from 1, never used twice by a room
inline constexpr MemberId NoMember = -1;

struct Member {
  MemberId id = NoMember;
  std::string name;
};

inline constexpr size_t MaxNameBytes = 255, MaxValueBytes = 65535;
// The name of a member or a property is UTF-8 of 1 to MaxNameBytes bytes, without control characters.
bool IsName(std::string_view text);
// The value of a property, a private description or a message to the peer is UTF-8 of up to MaxValueBytes bytes.
bool IsValue(std::string_view text);

class RoomListener {
 public:
  virtual void OnMemberJoined(const Member& member) = 0;
  virtual void OnMemberLeft(MemberId id) = 0;
  virtual std::string OnGetProperty(MemberId id, const std::string& name) = 0;
  virtual void OnSetProperty(MemberId id, const std::string& name, const std::string& value) = 0;

 protected:
  ~RoomListener() = default;
};

class Room {
 public:
  // Listens on every IPv4 address. A `memberLimit` of 0 means none. Returns null, with a log line, when the port can't
  // be had.
  static std::unique_ptr<Room> Open(uint16_t port, uint32_t memberLimit, std::weak_ptr<RoomListener> listener);
  virtual ~Room() = default;

  // Frees the port and drops the members. Events that still wait are dropped.
  virtual void Close() = 0;
};

struct NetworkQuality {
  uint32_t bitRate = 0; // what the peer estimates the path to carry, else what our video has now
  uint32_t lossPercent = 0, roundTripMilliseconds = 0;
};

class PeerListener {
 public:
  virtual void OnLoggedIn(MemberId ownId) = 0;
  virtual void OnLoginFailed() = 0; // also when the room is lost later; the last event of all
  virtual void OnMemberJoined(const Member& member) = 0;
  virtual void OnMemberLeft(MemberId id) = 0;
  virtual void OnPrivateDescription(MemberId from, const std::string& type, const std::string& description) = 0;

  // Each call, made or answered, has one OnCallSetUp; if that is a success, one OnCallEnded follows.
  virtual void OnCallSetUp(MemberId peer, bool isConnected) = 0;
  virtual void OnCallEnded(MemberId peer, bool isOrderly) = 0;
  virtual void OnNetworkQuality(const NetworkQuality& quality) = 0;

  virtual void OnTextSent(MemberId peer, bool isSent) = 0;
  virtual void OnTextReceived(MemberId peer, const std::string& text) = 0;
  virtual void OnFileSent(MemberId peer, bool isStored) = 0;
  virtual void OnFileProgress(MemberId peer, uint64_t received, uint64_t size) = 0;
  virtual void OnFileReceived(MemberId peer, const std::string& path) = 0;

 protected:
  ~PeerListener() = default;
};

// No server is contacted unless it is given. Servers are "host[:port]", optionally as stun: or turn: URIs.
struct IceServers {
  std::string stun, turn, turnUser, turnPassword;
};

struct PeerSettings {
  std::string roomHost;
  uint16_t roomPort = 0;
  std::string name;
  IceServers iceServers;
  std::string fileDirectory; // for received files; made when the first one comes
};

class Peer {
 public:
  enum class Reply { Done, TimedOut, NoRoom };

  // Returns null, with a log line, when GStreamer or one of its elements is missing.
  static std::unique_ptr<Peer> Make(PeerSettings settings, std::shared_ptr<call::CallLink> link,
                                    std::weak_ptr<PeerListener> listener);
  virtual ~Peer() = default;

  virtual void LogIn() = 0; // once
  // Hangs up and leaves the room. Events that still wait are dropped.
  virtual void Close() = 0;

  // Returns the member that follows `id` in the order of the ids. NoMember gives the first.
  virtual std::optional<Member> MemberAfter(MemberId id) const = 0;
  virtual bool SendPrivateDescription(MemberId to, std::string description) = 0; // false: no such member
  // These two wait for the room's reply, five seconds at most.
  virtual Reply GetProperty(const std::string& name, std::string& value) = 0;
  virtual Reply SetProperty(const std::string& name, const std::string& value) = 0;

  // These return at once; the listener learns the outcome.
  virtual void Connect(MemberId peer) = 0;
  virtual void HangUp() = 0;
  virtual void SendText(std::string text) = 0;
  virtual void SendFile(std::string path) = 0;
};

} // namespace orva::webrtc
