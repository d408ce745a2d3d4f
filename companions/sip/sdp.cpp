#include "companions/sip/sdp.h"

#include "companions/ascii.h"
#include "companions/net/encoding.h"

#include <algorithm>

#include <arpa/inet.h>

namespace orva::sip {
namespace {

using net::ParseNumber;
using net::Split;

constexpr size_t MostStreams = 16;
constexpr uint32_t HighestPayloadType = 127;

// RFC 3551 defines these formats, so they need no a=rtpmap.
constexpr struct {
  uint32_t payloadType;
  const char* name;
  uint32_t clockRate, channels;
} staticFormats[] = {
    {0, "PCMU", 8000, 1}, {8, "PCMA", 8000, 1}, {9, "G722", 8000, 1}, {10, "L16", 44100, 2}, {11, "L16", 44100, 1}};

constexpr struct {
  std::string_view name;
  bool sends, receives;
} directions[] = {
    {"sendrecv", true, true}, {"sendonly", true, false}, {"recvonly", false, true}, {"inactive", false, false}};

// Returns the trimmed parts before and after the first separator.
std::pair<std::string_view, std::string_view> Cut(std::string_view text, char separator) {
  const size_t at = text.find(separator);
  return {net::Trim(text.substr(0, at)), at == text.npos ? "" : net::Trim(text.substr(at + 1))};
}

// The text is like "IN IP4 192.0.2.1".
std::string ReadAddress(std::string_view text) {
  const auto words = Split(text, ' ');
  const std::string address(words.size() == 3 ? Cut(words[2], '/').first : "");
  in_addr binary;
  return inet_pton(AF_INET, address.c_str(), &binary) == 1 && !net::IsMulticast(address) ? address : "";
}

// The text is like "audio 49170 RTP/AVP 0 97".
bool ReadMediaLine(std::string_view text, MediaDescription* media) {
  const auto words = Split(text, ' ');
  const auto port = words.size() >= 4 ? ParseNumber<uint16_t>(Cut(words[1], '/').first) : std::nullopt;
  if (!port) return false;
  media->kind = words[0];
  media->rtp.port = *port;
  media->rtcp.port = uint16_t(*port + 1);
  media->protocol = words[2];
  media->firstFormat = words[3];
  for (size_t index = 3; index < words.size() && media->formats.size() <= HighestPayloadType; ++index) {
    const auto type = ParseNumber<uint32_t>(words[index]);
    if (!type || *type > HighestPayloadType) continue;
    RtpFormat& format = media->formats.emplace_back(RtpFormat{.payloadType = *type});
    for (const auto& row : staticFormats)
      if (row.payloadType == *type) format = {*type, row.name, row.clockRate, row.channels};
  }
  return true;
}

// The text is like "opus/48000/2".
void ReadRtpMap(std::string_view text, RtpFormat* format) {
  const auto [name, numbers] = Cut(text, '/');
  const auto [clockRate, channels] = Cut(numbers, '/');
  format->name = name;
  format->clockRate = ParseNumber<uint32_t>(clockRate).value_or(0);
  format->channels = channels.empty() ? 1 : ParseNumber<uint32_t>(channels).value_or(0);
}

void ReadParameters(std::string_view text, RtpFormat* format) {
  for (const std::string_view parameter : Split(text, ';')) {
    const auto [name, value] = Cut(parameter, '=');
    format->parameters[LowerCase(name)] = value;
  }
}

void ReadAttribute(std::string_view text, MediaDescription* media) {
  const auto [name, value] = Cut(text, ':');
  const auto [first, rest] = Cut(value, ' ');
  for (const auto& row : directions)
    if (row.name == name) std::tie(media->sends, media->receives) = std::pair(row.sends, row.receives);
  if (name == "rtcp") media->rtcp = {ReadAddress(rest), ParseNumber<uint16_t>(first).value_or(media->rtcp.port)};
  if (name == "rtcp-fb" && rest == "nack pli") media->takesPli = true;
  if (name == "rtcp-fb" && rest == "ccm fir") media->takesFir = true;
  if (name == "rtcp-fb" && rest == "nack") media->takesNack = true;
  const auto type = ParseNumber<uint32_t>(first);
  const auto format = type ? std::ranges::find(media->formats, *type, &RtpFormat::payloadType) : media->formats.end();
  if (format == media->formats.end()) return;
  if (name == "rtpmap") ReadRtpMap(rest, &*format);
  if (name == "fmtp") ReadParameters(rest, &*format);
}

std::string WriteFormat(const RtpFormat& format, const MediaDescription& media) {
  const std::string type = std::to_string(format.payloadType);
  std::string text = "a=rtpmap:" + type + " " + format.name + "/" + std::to_string(format.clockRate) +
                     (format.channels > 1 ? "/" + std::to_string(format.channels) : "") + "\r\n";
  std::string parameters;
  for (const auto& [name, value] : format.parameters) parameters += ";" + name + "=" + value;
  if (!parameters.empty()) text += "a=fmtp:" + type + " " + parameters.substr(1) + "\r\n";
  if (media.takesNack) text += "a=rtcp-fb:" + type + " nack\r\n";
  if (media.takesPli) text += "a=rtcp-fb:" + type + " nack pli\r\n";
  if (media.takesFir) text += "a=rtcp-fb:" + type + " ccm fir\r\n";
  return text;
}

std::string WriteMedia(const MediaDescription& media) {
  std::string text = "m=" + media.kind + " " + std::to_string(media.rtp.port) + " " + media.protocol;
  if (!media.rtp.port) return text + " " + media.firstFormat + "\r\n";
  for (const RtpFormat& format : media.formats) text.append(" ").append(std::to_string(format.payloadType));
  text += "\r\n";
  for (const RtpFormat& format : media.formats) text += WriteFormat(format, media);
  if (media.frameRate > 0) { // whatever the host's locale is
    char number[32];
    const auto end = std::to_chars(number, std::end(number), media.frameRate, std::chars_format::general, 5).ptr;
    text += "a=framerate:" + std::string(number, end) + "\r\n";
  }
  for (const auto& row : directions)
    if (row.sends == media.sends && row.receives == media.receives) text += "a=" + std::string(row.name) + "\r\n";
  return text;
}

} // namespace

// Other lines than these may stand between them, before them and behind them: some gateways send a body of several
// parts.
std::optional<SessionDescription> ParseSdp(std::string_view text) {
  const auto lines = Split(text, '\n');
  auto line = std::ranges::find(lines, "v=0");
  if (line == lines.end()) return std::nullopt;
  SessionDescription description;
  MediaDescription defaults; // from the lines before the first stream
  for (; line != lines.end(); ++line) {
    // The answer echoes parts of the offer, so no control character may get in.
    const bool hasControl = std::ranges::any_of(*line, [](unsigned char c) { return c < ' ' && c != '\t'; });
    const std::string_view type = line->substr(0, 2), value = hasControl ? "" : line->substr(type.size());
    if (type == "m=" &&
        (description.size() == MostStreams || !ReadMediaLine(value, &description.emplace_back(defaults))))
      return std::nullopt;
    MediaDescription& current = description.empty() ? defaults : description.back();
    if (type == "c=") current.rtp.address = ReadAddress(value);
    if (type == "a=") ReadAttribute(value, &current);
  }
  for (MediaDescription& media : description)
    if (media.rtcp.address.empty()) media.rtcp.address = media.rtp.address;
  return description;
}

std::string WriteSdp(const Origin& origin, const SessionDescription& description) {
  const std::string address = "IN IP4 " + origin.address + "\r\n";
  std::string text = "v=0\r\no=- " + std::to_string(origin.sessionId) + " " + std::to_string(origin.version) + " " +
                     address + "s=-\r\nc=" + address + "t=0 0\r\n";
  for (const MediaDescription& media : description) text += WriteMedia(media);
  return text;
}

} // namespace orva::sip
