/*
 * Turns the text of a session description into an SdpSession, one "x=value" line at a time. Lines
 * before the first "m=" fill the session, and later ones the latest medium. TakeWord() cuts words
 * off the front of a view that its caller keeps using, so the order of the calls is the order of
 * the fields. Unreadable numbers become 0 or are left out, and reading goes on.
 */
#include "engine/network/source/sdp_reader.h"

#include "companions/ascii.h"
#include "companions/net/encoding.h"

namespace orva::source {
namespace {

// Takes the next word, up to one of the separators.
std::string_view TakeWord(std::string_view& text, std::string_view separators = " ") {
  // The separator after a word stays in the text until the next call skips it. Where nothing but
  // separators is left, both the text and the word come out empty.
  text.remove_prefix(std::min(text.find_first_not_of(separators), text.size()));
  const std::string_view word = text.substr(0, text.find_first_of(separators));
  text.remove_prefix(word.size());
  return word;
}

// "video 5004/2 RTP/AVP 96 97"
SdpMedium ReadMedium(std::string_view value) {
  SdpMedium medium;
  medium.kind = TakeWord(value);
  const std::string_view port = TakeWord(value);
  medium.port = net::ParseNumber<uint16_t>(port.substr(0, port.find('/'))).value_or(0);
  const std::string protocol = UpperCase(TakeWord(value));
  const bool isRtp = protocol.find("AVP") != protocol.npos; // also in "MP2T/AVP"
  medium.isRaw = !isRtp && (protocol == "UDP" || protocol.starts_with("RAW/") || protocol.starts_with("MP2T/"));
  for (std::string_view word; !(word = TakeWord(value)).empty();)
    if (const auto type = net::ParseNumber<uint8_t>(word); type && *type < 128) medium.formats.push_back(*type);
  return medium;
}

// "IN IP4 239.1.1.1/16"
std::string ReadAddress(std::string_view value) {
  TakeWord(value);
  TakeWord(value);
  return std::string(TakeWord(value, " /"));
}

// "incl IN IP4 232.1.1.1 10.0.0.1"
std::string ReadSender(std::string_view value) {
  const bool isIncluded = TakeWord(value) == "incl";
  // Skips the network type, the address type and the group. Of several senders, only the first is
  // taken.
  for (int word = 0; word < 3; ++word) TakeWord(value);
  return isIncluded ? std::string(TakeWord(value)) : "";
}

} // namespace

SdpSession ReadSdp(std::string_view text) {
  constexpr size_t MostMedia = 64; // each takes two of the host's descriptors
  SdpSession session;
  for (const std::string_view line : net::Split(text, '\n')) {
    if (line.size() < 2 || line[1] != '=') continue;
    std::string_view value = line.substr(2);
    // Reading stops here, since the attributes of a medium too many would otherwise land on the
    // last one kept.
    if (line[0] == 'm' && session.media.size() == MostMedia) break;
    if (line[0] == 'm') session.media.push_back(ReadMedium(value));
    SdpMedium* const medium = session.media.empty() ? nullptr : &session.media.back();
    if (medium) medium->lines.append(line).append("\r\n");
    if (line[0] == 'c') (medium ? medium->address : session.address) = ReadAddress(value);
    if (line[0] != 'a') continue;
    const std::string_view name = TakeWord(value, ":");
    value.remove_prefix(std::min<size_t>(value.size(), 1));
    if (name == "control") (medium ? medium->control : session.control) = net::Trim(value);
    if (name == "source-filter") (medium ? medium->sender : session.sender) = ReadSender(net::Trim(value));
    // Only the first payload type is described, by the first rtpmap that gives it an encoding.
    if (name != "rtpmap" || !medium || medium->formats.empty() || !medium->encoding.empty()) continue;
    if (net::ParseNumber<int>(TakeWord(value)) != medium->formats[0]) continue;
    // "mpeg4-generic/48000/2" gives MPEG4-GENERIC, 48000 and 2; without the last part, channels is
    // 0.
    medium->encoding = UpperCase(TakeWord(value, " /"));
    medium->clockRate = net::ParseNumber<uint32_t>(TakeWord(value, " /")).value_or(0);
    medium->channels = net::ParseNumber<uint32_t>(TakeWord(value, " /")).value_or(0);
  }
  return session;
}

} // namespace orva::source
