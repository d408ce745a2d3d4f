/*
 * Writes and reads RTMP messages, which travel in pieces on numbered lanes. AppendRtmpMessage
 * writes one message with its pieces in a row, and MoveRtmpFrame relies on exactly that form.
 * RtmpReader takes any mix of lanes from a peer: Next calls ReadPiece until a message is complete
 * or the input holds no whole piece.
 */
#include "engine/network/rtmp/rtmp_messages.h"

#include "engine/network/stream.h"

#include <utility>

namespace orva::network {
namespace {

constexpr uint32_t LongTime = 0xFFFFFF; // in the header's field: the time follows in four bytes
constexpr uint8_t FullHeader = 0, HeaderWithLength = 1, NoHeader = 3;

// The numbers stay between 2 and 63, so that they fit into the first byte of a header.
uint8_t LaneOf(RtmpType type) {
  if (type <= RtmpType::PeerBandwidth) return 2;
  return type == RtmpType::Audio ? 6 : type == RtmpType::Video ? 7 : type == RtmpType::Data ? 5 : 3;
}

} // namespace

void AppendRtmpMessage(std::string& out, RtmpType type, uint32_t stream, uint32_t milliseconds, std::string_view body) {
  out += char(FullHeader << 6 | LaneOf(type));
  AppendBigEndian(out, std::min(milliseconds, LongTime), 3);
  AppendBigEndian(out, body.size(), 3);
  out += char(type);
  // The stream is the one little-endian field, so its bytes are swapped first: 1 becomes 01 00 00
  // 00.
  AppendBigEndian(out, __builtin_bswap32(stream), 4);
  while (true) {
    // A long time is repeated in each piece, behind the header.
    if (milliseconds >= LongTime) AppendBigEndian(out, milliseconds, 4);
    out += body.substr(0, RtmpPieceBytes);
    if (body.size() <= RtmpPieceBytes) return;
    body.remove_prefix(RtmpPieceBytes);
    // For video on lane 7 this is 0xC7, where the first piece had 0x07.
    out += char(NoHeader << 6 | LaneOf(type));
  }
}

void MoveRtmpFrame(std::string& messages, uint32_t milliseconds) {
  constexpr size_t HeaderBytes = 12;
  std::string moved, body;
  for (std::string_view rest = messages; !rest.empty(); body.clear()) {
    const size_t longBytes = ReadBigEndian(rest.substr(1, 3)) == LongTime ? 4 : 0,
                 size = ReadBigEndian(rest.substr(4, 3));
    const auto type = RtmpType(rest[7]);
    // The first round runs even for an empty body, to take its header off. Later pieces have a
    // header of one byte.
    for (size_t start = HeaderBytes; start == HeaderBytes || body.size() < size; start = 1) {
      const std::string_view piece =
          rest.substr(start + longBytes, std::min<size_t>(RtmpPieceBytes, size - body.size()));
      body += piece;
      rest.remove_prefix(start + longBytes + piece.size());
    }
    // Written anew, since a time that crosses LongTime changes the size of each piece.
    if (type == RtmpType::Video) AppendRtmpMessage(moved, type, MediaStream, milliseconds, body);
  }
  messages = std::move(moved);
}

RtmpReader::Result RtmpReader::Next() {
  // A piece that completes no message sets hasAdvanced, and the next is tried; without progress
  // the loop ends.
  for (bool hasAdvanced = true; std::exchange(hasAdvanced, false);) {
    const Result result = ReadPiece(hasAdvanced);
    if (result == Result::NeedsMore) continue;
    if (result == Result::Malformed) return result;
    // Applied at once, as the next piece is already cut at the new size. Zero is malformed, since
    // such pieces could carry nothing.
    if (type == RtmpType::SetPieceSize) pieceBytes = ReadBigEndian(body);
    if (type == RtmpType::Abort && lanes.contains(ReadBigEndian(body))) lanes[ReadBigEndian(body)].received.clear();
    return pieceBytes ? Result::Message : Result::Malformed;
  }
  return Result::NeedsMore;
}

RtmpReader::Result RtmpReader::ReadPiece(bool& hasAdvanced) {
  constexpr size_t HeaderBytes[] = {11, 7, 3, 0};
  const std::string_view bytes = input;
  if (bytes.empty()) return Result::NeedsMore;
  const uint8_t format = uint8_t(bytes[0]) >> 6, shortId = bytes[0] & 63;
  const size_t idBytes = shortId < 2 ? shortId + 2u : 1u;
  if (bytes.size() < idBytes + HeaderBytes[format]) return Result::NeedsMore;
  // The short ids 0 and 1 mean one or two more bytes: 1, 10, 2 gives 64 + 10 + 2 * 256 = 586.
  const uint32_t id = shortId < 2 ? 64 + uint8_t(bytes[1]) + shortId * 256u * uint8_t(bytes[shortId + 1]) : shortId;
  // A new lane has no length to inherit, so its first header must bring one.
  if (!lanes.contains(id) && (format > HeaderWithLength || lanes.size() >= MaxLanes)) return Result::Malformed;

  Lane& lane = lanes[id];
  const std::string_view header = bytes.substr(idBytes, HeaderBytes[format]);
  if (format != NoHeader && !lane.received.empty()) return Result::Malformed;
  if (format != NoHeader) lane.hasLongTime = ReadBigEndian(header.substr(0, 3)) == LongTime;
  if (format <= HeaderWithLength) {
    lane.length = ReadBigEndian(header.substr(3, 3));
    lane.type = RtmpType(header[6]);
  }
  if (lane.length > MaxMessageBytes) return Result::Malformed;

  const size_t start = idBytes + header.size() + (lane.hasLongTime ? 4 : 0);
  const size_t size = std::min<size_t>(pieceBytes, lane.length - lane.received.size());
  // Nothing is taken from the input yet, so the next call parses the same header again.
  if (bytes.size() < start + size) return Result::NeedsMore;
  lane.received += bytes.substr(start, size);
  // The view of the input is invalid from here on.
  input.erase(0, start + size);
  hasAdvanced = true;
  if (lane.received.size() < lane.length) return Result::NeedsMore;
  type = lane.type;
  // The lane keeps its length and type for a next message that comes without them.
  body = std::exchange(lane.received, {});
  return Result::Message;
}

} // namespace orva::network
