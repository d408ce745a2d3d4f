/*
 * Viewers measure a stream's delay without decoding it, by finding a stamp that the feeding
 * process put into the frames. MakeStamp writes the steady clock's reading and a frame number; on
 * one machine that clock is common to both processes, so Watch can subtract the two readings.
 * Watch starts play over RTSP or RTMP, then takes frame after frame from ReadRtspFrame or
 * RtmpPlayer::ReadFrame. A viewer's delays and gaps belong to its thread until Finish has joined
 * it; atomic flags carry what crosses threads before that.
 */
#include "bench/broadcast/audience.h"

#include "tests/support/tcp_peer.h"
#include "tests/support/wait.h"

#include <algorithm>
#include <bit>
#include <map>
#include <optional>
#include <stdexcept>

namespace orva::bench {
namespace {

using namespace std::literals;
using Clock = std::chrono::steady_clock;
using test::TcpPeer;

// It must stay 16 bytes long: it fills the UUID field of the stamp's SEI payload, whose size is
// fixed in MakeStamp.
constexpr std::string_view StampUuid = "orva-bench-stamp";

uint32_t Number(std::string_view bytes) {
  uint32_t value = 0;
  for (const unsigned char byte : bytes) value = value << 8 | byte;
  return value;
}

std::string BigEndian(uint64_t value, int bytes) {
  std::string out;
  while (bytes--) out += char(value >> 8 * bytes);
  return out;
}

std::string Take(TcpPeer& peer, size_t count) {
  std::string bytes = peer.Read(count);
  if (bytes.size() < count) throw std::runtime_error("the stream has ended");
  return bytes;
}

// When none of the ends follows, the count is huge and substr stops at the end of the text. From
// "Session: 42;timeout=60" with ";\r" it returns "42".
std::string Between(const std::string& text, std::string_view before, const char* ends, size_t from = 0) {
  const size_t start = text.find(before, from);
  if (start == text.npos) throw std::runtime_error("unexpected response: " + text);
  return text.substr(start + before.size(), text.find_first_of(ends, start + before.size()) - start - before.size());
}

void PlayRtsp(TcpPeer& peer, uint16_t port) {
  const std::string url = "rtsp://127.0.0.1:" + std::to_string(port) + "/0";
  const auto ask = [&](const std::string& request, const std::string& field) {
    peer.Send(request + " RTSP/1.0\r\nCSeq: 1\r\n" + field + "\r\n\r\n");
  };
  ask("DESCRIBE " + url, "Accept: application/sdp");
  const std::string description = peer.ReadMessage();
  // The search starts at the video section because an SDP can have a control line for the whole
  // session before it.
  ask("SETUP " + url + "/" + Between(description, "a=control:", "\r", description.find("m=video")),
      "Transport: RTP/AVP/TCP;unicast;interleaved=0-1");
  // The argument is evaluated first, so the reply to SETUP is read before PLAY goes out. The reply
  // to PLAY stays in the stream for ReadRtspFrame to skip.
  ask("PLAY " + url, "Session: " + Between(peer.ReadMessage(), "Session: ", ";\r"));
}

// Returns the packet of the next frame that has the stamp, once the frame is complete.
std::string ReadRtspFrame(TcpPeer& peer) {
  for (std::string stamped;;) {
    if (Take(peer, 1) != "$") {
      peer.ReadMessage();
      continue;
    }
    // One byte of channel and two of length: 00 05 78 is channel 0 with 1400 bytes.
    const uint32_t prefix = Number(Take(peer, 3));
    const std::string packet = Take(peer, prefix & 0xFFFF);
    if (prefix >> 16) continue; // this is RTCP
    constexpr int Fragment = 28;
    // Byte 12 follows the fixed RTP header and holds the unit's type. The stamp is 48 bytes and
    // needs no fragmenting, so the pieces of large slices aren't searched.
    if ((packet.at(12) & 31) != Fragment && packet.find(StampUuid) != packet.npos) stamped = packet;
    // The marker bit ends the frame. Without a stamp the result is empty, and Watch goes on to the
    // next frame.
    if (packet[1] & 0x80) return stamped;
  }
}

class RtmpPlayer {
 public:
  explicit RtmpPlayer(TcpPeer& peer) : peer(peer) {
    peer.Send("\3" + std::string(1536, 0));
    // The server's version byte and its two blocks come in; its first block goes back as the echo
    // that ends the handshake.
    peer.Send(Take(peer, 1 + 2 * 1536).substr(1, 1536));
    Command(0, "connect", 1, "\3\0\3app"s + Text("live") + "\0\0\x09"s);
    Command(0, "createStream", 2, "\5");
    // No reply is awaited: play assumes that createStream gives stream 1, and ReadFrame drops the
    // replies as messages that aren't video.
    Command(1, "play", 0, "\5" + Text("0"));
  }

  std::string ReadFrame() {
    constexpr uint32_t SetChunkSize = 1, Video = 9, LongTime = 0xFFFFFF;
    while (true) {
      const uint32_t first = Number(Take(peer, 1)), format = first >> 6;
      // The entry keeps the last header's fields, since formats 1 to 3 leave out what hasn't
      // changed.
      ChunkStream& stream = chunkStreams[first & 63];
      if (format < 3) stream.hasLongTime = Number(Take(peer, 3)) == LongTime;
      if (format < 2) stream.length = Number(Take(peer, 3)), stream.type = Number(Take(peer, 1));
      Take(peer, (format < 1 ? 4 : 0) + (stream.hasLongTime ? 4 : 0));
      // With chunks of 128 bytes, a message of 300 arrives as 128, 128 and 44, and other chunk
      // streams may come in between.
      stream.body += Take(peer, std::min<size_t>(chunkBytes, stream.length - stream.body.size()));
      if (stream.body.size() < stream.length) continue;
      const std::string body = std::move(stream.body);
      stream.body.clear();
      if (stream.type == SetChunkSize) chunkBytes = Number(body);
      // The stamp is in front of the frame's own units, so the start of the message is enough.
      if (stream.type == Video) return body.substr(0, 256);
    }
  }

 private:
  struct ChunkStream {
    uint32_t length = 0, type = 0;
    bool hasLongTime = false;
    std::string body;
  };

  static std::string Text(const std::string& text) { return "\2" + BigEndian(text.size(), 2) + text; }

  void Command(char stream, const std::string& name, double transaction, const std::string& arguments) {
    const std::string body = Text(name) + '\0' + BigEndian(std::bit_cast<uint64_t>(transaction), 8) + arguments;
    // The message goes out as one chunk, so the body must not exceed the initial 128 bytes. The
    // stream number is little-endian, unlike the length.
    peer.Send("\3\0\0\0"s + BigEndian(body.size(), 3) + "\x14" + stream + "\0\0\0"s + body);
  }

  TcpPeer& peer;
  std::map<uint32_t, ChunkStream> chunkStreams;
  uint32_t chunkBytes = 128;
};

} // namespace

std::string MakeStamp(uint32_t frameNumber) {
  char digits[25];
  std::snprintf(digits, sizeof digits, "%016lx%08x", uint64_t(Clock::now().time_since_epoch() / 1ns), frameNumber);
  // The size 0x28 is 40: 16 bytes of UUID and 24 hex digits. Digits as text contain no zero bytes,
  // so no start code can arise within the payload.
  return "\0\0\0\1\6\5\x28"s.append(StampUuid).append(digits).append("\x80");
}

Audience::Audience(Protocol protocol, uint16_t port, size_t count) {
  while (viewers.size() < count) {
    // A deque doesn't move its elements when it grows at the end, so the reference that the thread
    // holds stays valid.
    Viewer& viewer = viewers.emplace_back();
    viewer.thread = std::jthread([=, this, &viewer] { Watch(viewer, protocol, port); });
    std::this_thread::sleep_for(5ms);
  }
  (void)test::WaitUntil(
      [this] { return std::ranges::all_of(viewers, [](auto& one) { return one.hasFrame || one.hasFailed; }); });
  std::this_thread::sleep_for(1s); // those who started from a cached GOP catch up
  isMeasuring = true;
}

void Audience::Watch(Viewer& viewer, Protocol protocol, uint16_t port) try {
  TcpPeer peer(port);
  std::optional<RtmpPlayer> rtmp;
  if (protocol == Protocol::Rtsp)
    PlayRtsp(peer, port);
  else
    rtmp.emplace(peer);
  // The flag is set in the loop's last clause, so a frame without a stamp counts as an arrival
  // too.
  for (uint64_t expected = 0; !isOver; viewer.hasFrame = true) {
    const std::string frame = rtmp ? rtmp->ReadFrame() : ReadRtspFrame(peer);
    const size_t at = frame.find(StampUuid);
    if (at == frame.npos) continue;
    const std::chrono::nanoseconds made(std::stoull(frame.substr(at + StampUuid.size(), 16), nullptr, 16));
    const uint64_t number = std::stoull(frame.substr(at + StampUuid.size() + 16, 8), nullptr, 16);
    if (isMeasuring) viewer.delays.push_back((Clock::now().time_since_epoch() - made) / 1.0ms);
    // A jump is one gap however long it is: after frame 7, frame 10 adds one and 11 is expected
    // next. Zero means that nothing came before.
    viewer.gaps += expected && number != expected;
    expected = number + 1;
  }
} catch (const std::exception&) {
  viewer.hasFailed = true;
}

Audience::Result Audience::Finish() {
  // A viewer looks at this between frames, so its join waits for one more frame or for an error.
  isOver = true;
  Result result{};
  std::vector<double> delays;
  for (Viewer& viewer : viewers) {
    viewer.thread.join();
    result.gaps += viewer.gaps;
    result.failures += viewer.hasFailed || viewer.delays.empty();
    delays.insert(delays.end(), viewer.delays.begin(), viewer.delays.end());
  }
  std::ranges::sort(delays);
  result.delayMs = delays.empty() ? 0 : delays[delays.size() / 2];
  return result;
}

StalledViewer::StalledViewer(uint16_t rtspPort) {
  // With so small a receive buffer the connection soon fills, and the unsent data is left to the
  // server.
  const auto peer = std::make_shared<TcpPeer>(rtspPort, /*receiveBuffer=*/4096);
  PlayRtsp(*peer, rtspPort);
  connection = peer;
}

} // namespace orva::bench
