// RTMP's messages go through a connection in interleaved pieces, which RTMP calls chunks.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace orva::network {

enum class RtmpType : uint8_t {
  SetPieceSize = 1,
  Abort = 2,
  UserControl = 4,
  WindowSize = 5,
  PeerBandwidth = 6,
  Audio = 8,
  Video = 9,
  Amf3Command = 17,
  Data = 18,
  Command = 20
};

// This is large, so that most frames leave in one piece.
inline constexpr uint32_t RtmpPieceBytes = 65536;
inline constexpr uint32_t ControlStream = 0, MediaStream = 1;

// The message has a full header, so that the bytes fit into any viewer's connection.
void AppendRtmpMessage(std::string& out, RtmpType type, uint32_t stream, uint32_t milliseconds, std::string_view body);
// Puts another time into such messages, and keeps only those of video.
void MoveRtmpFrame(std::string& messages, uint32_t milliseconds);

// Reads what a player sends after the handshake, and trusts none of it.
class RtmpReader {
 public:
  static constexpr size_t MaxMessageBytes = 16 << 10, MaxLanes = 8;
  enum class Result { NeedsMore, Message, Malformed };

  void Add(std::string_view bytes) { input += bytes; }
  Result Next();

  RtmpType type{}; // these two after Result::Message
  std::string body;

 private:
  struct Lane { // a "chunk stream"
    uint32_t length = 0;
    RtmpType type{};
    bool hasLongTime = false;
    std::string received;
  };

  Result ReadPiece(bool& hasAdvanced);

  std::string input;
  std::map<uint32_t, Lane> lanes;
  uint32_t pieceBytes = 128;
};

} // namespace orva::network
