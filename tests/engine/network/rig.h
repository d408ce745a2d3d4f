// This has a network sender, a live program to feed it, and standard players that tell what arrives.
#pragma once

#include "engine/api/color_space.h"
#include "engine/api/media_types.h"
#include "engine/api/network_sender.h"
#include "engine/engine.h"
#include "tests/support/child_process.h"
#include "tests/support/media_file.h"
#include "tests/support/tcp_peer.h"
#include "tests/support/temporary_directory.h"
#include "tests/support/wait.h"

#include <atomic>
#include <thread>

#include <gtest/gtest.h>

namespace orva::test {

using Kind = NetworkSenderKind;

// The program has numbered frames at 30 a second with a key frame in ten, and on each audio track a beep in the second
// half of every second: 1000 Hz on the first, 1500 Hz on the next.
struct Program {
  uint32_t video = color::H264; // 0 means none
  std::vector<uint32_t> audio = {audio::Aac};
  PcmFormat pcm = {2, 16, 48000};
  uint32_t bFrames = 0;
  uint32_t fillerBytes = 0; // each key frame has so much side data, to make it large
  bool isLowLatency = false;
};

class Sender {
 public:
  // Servers listen on `port` and `httpPort`. A portal's URL may hold "PORT" for it.
  explicit Sender(Kind kind, const Program& program = {}, const std::string& url = "", NetworkSenderRecord record = {});
  ~Sender() { LUMSDK_DESTROY(handle); }
  Sender(const Sender&) = delete;

  operator EngineHandle() const { return handle; }
  void Describe(uint32_t session, const Program& program) const;
  std::string WithPorts(std::string text) const; // puts the numbers in place of "PORT" and "WEB"
  uint32_t DroppedFrames() const;
  uint32_t VideoBitRate() const;

  const uint16_t port = FreePort(), httpPort = FreePort();
  const Program program;

 private:
  EngineHandle handle;
};

// Encodes and feeds in real time for as long as it lives.
class Feeder {
 public:
  explicit Feeder(const Sender& sender) : Feeder(sender, 0, sender.program) {}
  Feeder(EngineHandle sender, uint32_t session, const Program& program, uint32_t width = 160);

  std::atomic<int> frames = 0;
  std::atomic<bool> isAccepted = true; // whether the sender took the last frame
  std::atomic<bool> hasPicture = true; // else the frames only count, and the sound goes on

 private:
  std::jthread thread;
};

int64_t HostTime(); // by the clock of the feeders
// Feeds the first frame, and moves that clock so that the next one has this time on the sender's timeline.
void SkipTo(const Sender& sender, int64_t end);

// Returns an H.264 frame that only parsers accept.
std::vector<uint8_t> FakeFrame(bool isKeyFrame, size_t bytes);
bool FeedFake(EngineHandle sender, int number, bool isKeyFrame, size_t bytes = 100);
int CountPackets(const std::string& path); // of the first stream, as ffprobe finds them

// This player decodes into a file.
class Player {
 public:
  // `input` is ffmpeg's options with "-i URL", or the start of a GStreamer pipeline that ends in a decoding bin.
  explicit Player(const std::string& input, const Program& program = {}, double seconds = 2);
  MediaFile Finish();
  std::string Output() const { return process.Output(); }

 private:
  const TemporaryDirectory directory;
  const bool isGStreamer;
  const double seconds;
  ChildProcess process;
};

// Returns whether the file has every frame in order from a key frame on, and every track's beep at its pitch and within
// 40 ms of its frame.
testing::AssertionResult ShowsProgram(const MediaFile& file, const Program& program);

// This client speaks RTSP by hand.
class RtspPeer : public TcpPeer {
 public:
  using TcpPeer::TcpPeer;

  // `fields` end in CRLF each. This names the session once a response has named it.
  std::string Ask(const std::string& method, const std::string& path, const std::string& fields = "",
                  const std::string& body = "");
  bool Play();                             // plays the first medium of session 0, interleaved
  std::pair<int, std::string> ReadFrame(); // returns its channel, -1 at the end, and its packet

 private:
  std::string session;
};

inline int StatusOf(const std::string& response) { return response.size() > 9 ? atoi(&response[9]) : 0; }
uint32_t NumberAt(std::string_view bytes, size_t offset, size_t count); // reads a big-endian number

// Returns all that a player sends to get `app`/`name`, with the handshake.
std::string RtmpPlayRequest(const std::string& app = "live", const std::string& name = "0");

// Gathers the library's log while it lives.
class LogCapture {
 public:
  LogCapture();
  ~LogCapture();
  std::string Text() const;
};

} // namespace orva::test
