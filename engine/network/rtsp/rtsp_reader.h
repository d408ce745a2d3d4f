// These parse what an RTSP peer sends, and trust none of it.
#pragma once

#include "companions/net/http_message.h"
#include "engine/network/rtp/rtp_viewers.h"

#include <map>

namespace orva::network {

struct RtspMessage {
  std::string words[3]; // method, URL and version of a request; version, status and reason of a response
  net::Headers headers;
  std::string body;

  bool IsResponse() const { return words[0].starts_with("RTSP/") || words[0].starts_with("HTTP/"); }
};

// An RtspReader cuts a connection's bytes into messages and interleaved frames.
class RtspReader {
 public:
  static constexpr size_t MaxHeadBytes = 8 << 10, MaxBodyBytes = MaxNetworkPropertyBytes + 4096;
  enum class Result { NeedsMore, Message, Frame, Malformed, TooLarge };

  void Add(std::string_view bytes) { input += bytes; }
  size_t PendingBytes() const { return input.size(); }
  Result Next();
  // Cameras cut frames short, leave stray bytes between them, and put one into the middle of a reply. From now on, that
  // costs no more than the damaged part. The channels are those of RTP packets.
  void SkipDamage(const std::vector<uint8_t>& channels);

  RtspMessage message; // after Result::Message
  uint8_t channel = 0; // these two after Result::Frame
  std::string frame;

 private:
  Result NextPart();
  Result NextFrame();
  Result ReadHead();
  size_t FindInsertedFrame() const;
  size_t FindFrame(size_t from, size_t end) const;
  bool SkipDamagedPart();

  std::string input;
  std::optional<size_t> bodyBytes; // set while the message lacks only its body
  // These are only for a connection whose damage is skipped.
  std::map<uint8_t, std::string> sources; // of the packets, by channel; empty: not known yet
  size_t skippedBytes = 0;                // since the last frame
};

// A TunnelDecoder undoes the Base64 of a tunnel, where each request has its own padding and may be cut anywhere.
class TunnelDecoder {
 public:
  std::optional<std::string> Decode(std::string_view text); // nothing: it is no Base64

 private:
  std::string group;
};

struct Transport {
  enum class Kind { Udp, Interleaved, Multicast } kind = Kind::Udp;
  std::string protocol; // as the client wrote it
  bool isRaw = false;
  std::optional<RtpRoute> route; // the client's ports, or the channels
};
// Returns the alternatives of a Transport field that we can serve, in its order.
std::vector<Transport> ParseTransports(std::string_view field);

// Returns the payload of an RTP packet, and nothing when it is malformed.
std::optional<std::string_view> RtpPayloadOf(std::string_view packet);

} // namespace orva::network
