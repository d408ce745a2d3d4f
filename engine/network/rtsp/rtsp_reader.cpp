/*
 * Bytes from an RTSP peer become messages, interleaved frames, transport choices and RTP payloads.
 * Add appends to one buffer, and Next hands out one part at a time, leaving an incomplete one for
 * a later call; bodyBytes remembers that its head is already consumed. After SkipDamage, NextFrame
 * also learns the RTP source of each listed channel, by which FindFrame tells a frame from a stray
 * dollar sign.
 */
#include "engine/network/rtsp/rtsp_reader.h"

#include "companions/net/encoding.h"

#include <algorithm>

namespace orva::network {
namespace {

constexpr struct {
  std::string_view name;
  bool isRaw;
} profiles[] = {{"RTP/AVP", false}, {"RAW/RAW", true}, {"MP2T/H2221", true}};

constexpr std::string_view ReplyStart = "RTSP/1.";
constexpr size_t SourceOffset = FramePrefixBytes + 8, SourceBytes = 4; // in an interleaved RTP packet

// The text is "a-b", or "a" for a and the next.
std::optional<RtpRoute> ParseRoute(std::string_view text, uint16_t lowest, uint16_t highest) {
  const size_t dash = text.find('-');
  const auto data = net::ParseNumber<uint16_t>(text.substr(0, dash));
  if (!data || *data < lowest || *data > highest) return std::nullopt;
  // The sum is an int and is capped: "5000" gives 5000-5001, and channel "255" gives 255-255
  // instead of wrapping to 0.
  const auto reports = dash == text.npos ? std::optional(uint16_t(std::min(*data + 1, int(highest))))
                                         : net::ParseNumber<uint16_t>(text.substr(dash + 1));
  if (!reports || *reports < lowest || *reports > highest) return std::nullopt;
  return RtpRoute{*data, *reports};
}

// A "destination" is ignored: a stream goes only to the address that asked for it.
std::optional<Transport> ParseTransport(std::string_view text) {
  const std::vector<std::string_view> parts = net::Split(text, ';');
  if (parts.empty()) return std::nullopt;
  const auto profile = std::ranges::find_if(profiles, [&](const auto& row) {
    return net::EqualsIgnoringCase(parts[0].substr(0, row.name.size()), row.name);
  });
  if (profile == std::end(profiles)) return std::nullopt;
  // What follows the profile must be empty, /UDP or /TCP, so "RTP/AVPF" leaves "F" and is refused.
  const std::string_view lower = parts[0].substr(profile->name.size());
  const bool isTcp = net::EqualsIgnoringCase(lower, "/TCP");
  if (!isTcp && !lower.empty() && !net::EqualsIgnoringCase(lower, "/UDP")) return std::nullopt;

  Transport transport{
      isTcp ? Transport::Kind::Interleaved : Transport::Kind::Udp, std::string(parts[0]), profile->isRaw, {}};
  const std::string_view routeKey = isTcp ? "interleaved=" : "client_port=";
  for (const std::string_view part : parts) {
    if (part == "multicast" && !isTcp) transport.kind = Transport::Kind::Multicast;
    if (!part.starts_with(routeKey)) continue;
    transport.route = ParseRoute(part.substr(routeKey.size()), isTcp ? 0 : 1, isTcp ? UINT8_MAX : UINT16_MAX);
    if (!transport.route) return std::nullopt;
  }
  // Only unicast UDP can't do without a route here. The other kinds may be returned without one,
  // so callers must check.
  if (transport.kind == Transport::Kind::Udp && !transport.route) return std::nullopt;
  return transport;
}

} // namespace

void RtspReader::SkipDamage(const std::vector<uint8_t>& channels) {
  for (const uint8_t each : channels) sources.try_emplace(each);
}

// When damage is skipped, a frame may sit inside a message that has only begun. The bytes before
// it are set aside and put back before any return, so the message closes up again: "CS", a frame
// and "eq: 2" give the frame first and "CSeq: 2" later.
RtspReader::Result RtspReader::Next() {
  if (sources.empty()) return NextPart();
  for (;;) {
    const size_t inserted = FindInsertedFrame();
    const bool isInserted = inserted != input.npos;
    const std::string begun = isInserted ? input.substr(0, inserted) : "";
    input.erase(0, begun.size());
    const Result result = isInserted ? NextFrame() : NextPart();
    const bool isDamaged = result == Result::Malformed || result == Result::TooLarge;
    const bool goesOn = isDamaged && SkipDamagedPart();
    input.insert(0, begun);
    if (!goesOn) return result;
  }
}

// Returns where the message that has begun is interrupted by a frame, or npos.
size_t RtspReader::FindInsertedFrame() const {
  if (!bodyBytes && input.starts_with('$')) return input.npos;
  return FindFrame(0, bodyBytes.value_or(std::min(input.find("\n\r\n"), input.find("\n\n"))));
}

// Returns where a frame begins that has a packet of a known source, or npos.
size_t RtspReader::FindFrame(size_t from, size_t end) const {
  // The bytes must reach to the end of the source field. Channel, RTP version 2 and source must
  // all match, because a '$' alone may just as well be text or payload.
  for (size_t at = input.find('$', from); at < end && input.size() >= at + SourceOffset + SourceBytes;
       at = input.find('$', at + 1)) {
    const auto known = sources.find(uint8_t(input[at + 1]));
    if (known != sources.end() && !known->second.empty() && uint8_t(input[at + FramePrefixBytes]) >> 6 == 2 &&
        input.compare(at + SourceOffset, SourceBytes, known->second) == 0)
      return at;
  }
  return input.npos;
}

// Returns false when the peer has sent nothing else for long.
bool RtspReader::SkipDamagedPart() {
  constexpr size_t MostSkipped = 1 << 20;
  // The search starts at 1, so that the damaged part isn't found again. If nothing else begins in
  // the buffer, all of it goes.
  const size_t next = std::min({input.find(ReplyStart, 1), FindFrame(1, input.size()), input.size()});
  input.erase(0, next);
  return (skippedBytes += next) < MostSkipped;
}

RtspReader::Result RtspReader::NextPart() {
  if (!bodyBytes) {
    input.erase(0, input.find_first_not_of("\r\n"));
    if (input.starts_with('$')) return NextFrame();
    if (const Result result = ReadHead(); result != Result::Message) return result;
  }
  // The head has left input by now, so the next call resumes with the body.
  if (input.size() < *bodyBytes) return Result::NeedsMore;
  message.body = input.substr(0, *bodyBytes);
  input.erase(0, *bodyBytes);
  bodyBytes.reset();
  return Result::Message;
}

RtspReader::Result RtspReader::NextFrame() {
  if (input.size() < FramePrefixBytes) return Result::NeedsMore;
  const size_t size = ReadBigEndian(input.substr(2, 2)), end = FramePrefixBytes + size;
  // One that was cut short has the start of the next part inside.
  const auto hasReply = [&] { return std::string_view(input).substr(0, end).find(ReplyStart) != input.npos; };
  // This must come before the wait for more bytes. A cut frame that claims 1000 bytes would
  // otherwise swallow the parts after it; Malformed lets SkipDamagedPart go on at the first of
  // them.
  if (!sources.empty() && (FindFrame(1, end) != input.npos || hasReply())) return Result::Malformed;
  if (input.size() < end) return Result::NeedsMore;
  channel = uint8_t(input[1]);
  frame.assign(input, FramePrefixBytes, size);
  input.erase(0, end);
  if (const auto known = sources.find(channel); known != sources.end() && size >= RtpHeaderBytes)
    known->second = frame.substr(SourceOffset - FramePrefixBytes, SourceBytes);
  skippedBytes = 0;
  return Result::Frame;
}

RtspReader::Result RtspReader::ReadHead() {
  const std::string_view window = std::string_view(input).substr(0, MaxHeadBytes);
  const size_t end = std::min(window.find("\n\r\n"), window.find("\n\n"));
  if (end == window.npos) return window.size() == MaxHeadBytes ? Result::TooLarge : Result::NeedsMore;
  const std::string_view head = window.substr(0, end + 1);
  const bool isText =
      std::ranges::none_of(head, [](unsigned char c) { return c < ' ' && c != '\t' && c != '\r' && c != '\n'; });
  const std::string_view firstLine = head.substr(0, head.find('\n'));
  const std::vector<std::string_view> words = net::Split(firstLine, ' ');
  auto headers = net::ParseHeaders(head.substr(firstLine.size()));
  if (!isText || !headers || words.size() < 2) return Result::Malformed;
  message = {{std::string(words[0]), std::string(words[1]), std::string(words.back())}, std::move(*headers), ""};

  const std::string_view length = net::FindHeader(message.headers, "Content-Length");
  const std::optional<size_t> size = length.empty() ? 0 : net::ParseNumber<size_t>(length);
  if (!size) return Result::Malformed;
  if (*size > MaxBodyBytes) return Result::TooLarge;
  bodyBytes = size;
  // Here, end is the line break of the last header. The blank line after it has one byte or two,
  // so "\n\r\n" erases up to end + 3 and "\n\n" up to end + 2.
  input.erase(0, input.find('\n', end + 1) + 1);
  return Result::Message;
}

// Each group of four characters is decoded by itself, because padding can be followed by another
// request: "QQ==QUJD" gives "A" and then "ABC". Up to three characters are left in group for the
// next call, so the result may be empty without an error.
std::optional<std::string> TunnelDecoder::Decode(std::string_view text) {
  std::string bytes;
  for (const char c : text) {
    if (c == '\r' || c == '\n') continue;
    if ((group += c).size() < 4) continue;
    const auto decoded = net::FromBase64(group);
    if (!decoded) return std::nullopt;
    bytes += *decoded;
    group.clear();
  }
  return bytes;
}

std::vector<Transport> ParseTransports(std::string_view field) {
  std::vector<Transport> transports;
  for (const std::string_view text : net::Split(field, ','))
    if (const auto transport = ParseTransport(text)) transports.push_back(*transport);
  return transports;
}

// The payload starts after the fixed header, the contributing sources and the extension, whose
// length counts words of four bytes. A first byte of 0x91 means one source and an extension; if
// that has one word, the start is 12 + 4 + 4 + 4 = 24, and a packet of 100 bytes has 76 of
// payload. The last byte counts the padding, itself included.
std::optional<std::string_view> RtpPayloadOf(std::string_view packet) {
  constexpr uint8_t HasPadding = 0x20, HasExtension = 0x10, SourceCount = 0x0F;
  if (packet.size() < RtpHeaderBytes || uint8_t(packet[0]) >> 6 != 2) return std::nullopt;
  size_t start = RtpHeaderBytes + 4 * size_t(packet[0] & SourceCount);
  if (packet[0] & HasExtension) {
    if (packet.size() < start + 4) return std::nullopt;
    start += 4 + 4 * ReadBigEndian(packet.substr(start + 2, 2));
  }
  const size_t padding = packet[0] & HasPadding ? uint8_t(packet.back()) : 0;
  if (packet.size() < start + padding) return std::nullopt;
  return packet.substr(start, packet.size() - start - padding);
}

} // namespace orva::network
