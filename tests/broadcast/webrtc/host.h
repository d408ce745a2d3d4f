// These are hosts for the tests of WebRTC: a room, chatters that note their events, and members that speak the protocol
// by hand.
#pragma once

#include "include/orva/broadcast_client.h"
#include "include/orva/webrtc.h"
#include "tests/support/patterns.h"
#include "tests/support/private_network.h"
#include "tests/support/sync_meter.h"
#include "tests/support/tcp_peer.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <deque>
#include <mutex>

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace orva::test::webrtc {

using Json = nlohmann::json;
using namespace std::chrono_literals;

// Events are lines of words, such as "connected 2 0". Any thread may use this.
class Events {
 public:
  template <class... Values>
  void Note(const char* kind, const Values&... values) {
    std::ostringstream line;
    line << kind;
    (..., (line << ' ' << values));
    Add(line.str());
  }
  std::vector<std::string> Of(std::string_view prefix) const;
  testing::AssertionResult WaitFor(std::string_view prefix, size_t count = 1,
                                   std::chrono::milliseconds limit = 60s) const;
  // The action runs inside each callback whose line begins with the prefix.
  void On(std::string prefix, std::function<void()> action);

 private:
  void Add(const std::string& line);

  mutable std::mutex lock; // guards the members below
  std::vector<std::string> lines;
  std::vector<std::pair<std::string, std::function<void()>>> actions;
};

// A room notes these events: login ID NAME, logout ID, get ID NAME, set ID NAME VALUE. A property's value is the last
// one set.
class Room : public Events {
 public:
  explicit Room(uint32_t memberLimit = ORVA_WEBRTC_NO_MEMBER_LIMIT);
  ~Room() { ORVA_DESTROY_WEBRTC_CHATROOM(handle); }
  operator void*() const { return handle; }

  const uint16_t port = FreePort();
  std::string address = "127.0.0.1"; // at which chatters find it

 private:
  void* handle = nullptr;
  std::string lastValue;
};

// A chatter notes these events: login ID NAME, logout ID, sdp ID TYPE TEXT, connected ID STATUS, disconnected ID,
// data-sent ID STATUS, data ID TEXT, file-sent ID STATUS, progress ID BYTES TOTAL, file ID PATH, quality RATE LOSS
// TIME.
class Chatter : public Events {
 public:
  // `relay` is a TURN server that knows ann, with the password "secret".
  Chatter(const Room& room, const char* name, const char* relay = nullptr);
  ~Chatter() { ORVA_DESTROY_WEBRTC_CHATTER(handle); }
  operator void*() const { return handle; }

  testing::AssertionResult Call(Chatter& other);   // waits until both are connected
  testing::AssertionResult HangUp(Chatter& other); // waits until both are disconnected

  const TemporaryDirectory directory;
  const std::string received = directory.File("received");
  int32_t id = 0;

 private:
  void* handle = nullptr;
};

// A medium may be fed this many frames late, though always with its true time.
struct Lateness {
  int video = 0, audio = 0;
  int firstSession = 0; // begins so much later than the others
};

// Feeds numbered frames in real time, and a tone. Each session has numbers and a pitch of its own. It makes no key
// frame but the first unless it is asked to. The tone pauses during each frame whose number is a multiple of the rate.
class Sender {
 public:
  static constexpr int Width = 320, Height = 192, Rate = SyncMeter::Rate, SampleRate = 48000;
  static int FirstNumber(uint32_t session) { return 10000 * int(session); }
  static double Hertz(uint32_t session) { return 1000 + 500 * session; }

  explicit Sender(void* chatter, uint32_t sessions = 1, Lateness late = {});
  ~Sender();

 private:
  void FeedVideo(uint32_t session, int count);
  void FeedAudio(uint32_t session, int count);

  void* handle = nullptr;
  std::jthread feeder;
};

// A receiver does little in its callbacks, so that it keeps up under the sanitizers.
class Receiver {
 public:
  struct Session {
    std::vector<int> numbers; // numbers of the decoded frames; -1 for one that is damaged, or not a Sender's
    bool haveTimesRisen = true;
    double lastTime = 0;
    size_t greenFrames = 0;
    size_t samples = 0;
    std::deque<std::vector<int16_t>> lastBlocks; // blocks of the left channel
    bool hasBeenLoud = false;
    SyncMeter sync;
  };

  explicit Receiver(void* chatter); // starts the receiver
  ~Receiver() { ORVA_DESTROY_BROADCAST_CLIENT(handle); }
  operator void*() const { return handle; }

  Session Seen(uint32_t session = 0) const;
  // Waits for a second of that session of a Sender, from now on, with no frame damaged and with its tone.
  testing::AssertionResult Plays(uint32_t session = 0) const;
  // Waits for a second of audio from now on, and then for a tone of that pitch.
  testing::AssertionResult Hears(double hertz) const;
  testing::AssertionResult IsInSync() const {
    return StaysInSync([this] { return Seen().sync.Lags(); });
  }

 private:
  void TakeFrame(uint32_t session, double time, std::span<const uint8_t> yv12);
  void TakeAudio(uint32_t session, double time, std::span<const int16_t> stereo);

  void* handle = nullptr;
  mutable std::mutex lock; // guards the sessions
  Session sessions[ORVA_CLIENT_STREAMS];
};

// This member writes its own WebSocket frames.
class RawMember : public TcpPeer {
 public:
  static std::string Frame(std::string_view payload, uint8_t first = 0x81);

  // With a null name it does not log in.
  explicit RawMember(const Room& room, const char* name = "raw");
  void Say(const Json& message) { Send(Frame(message.dump())); }
  Json Await(std::string_view type); // passes over other messages; returns null when the connection ends

  int32_t id = 0;
};

// The room has a network of its own, with an ordinary address beside loopback.
class WebRtcCall : public testing::Test {
 protected:
  void SetUp() override;
  static void DropUdp(int percent); // drops so much of what arrives, from now on
  // Runs `check` while the first of two adapters is dead, and again while the second is.
  static void LoseEachAdapter(const std::function<void()>& check);

  PrivateNetwork network;
  std::optional<Room> room;
};

std::string Noise(size_t size, unsigned seed = 1);
std::string Line(std::string_view kind, int32_t id, std::string_view rest = "");

} // namespace orva::test::webrtc
