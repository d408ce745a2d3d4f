/*
 * Translates session descriptions between SDP text and the Description type, and checks single ICE
 * candidates. Parsing splits the text into blocks, reads a Section from each media block, takes
 * the transport from the section that leads the bundle, and finally checks that no identifier is
 * ambiguous. Blocks and words are views into the caller's text, which must outlive them; a
 * Description has its own copies. A malformed description is refused as a whole, while a
 * well-formed section that we can't use is kept and marked, so that the sections keep their
 * positions. Formatting writes the same fields back, but leaves out the candidates.
 */
#include "companions/webrtc/sdp.h"

#include "companions/log.h"
#include "companions/net/encoding.h"

#include <algorithm>
#include <set>
#include <sstream>

#include <arpa/inet.h>

namespace orva::webrtc {
namespace {

using net::EqualsIgnoringCase;
using net::ParseNumber;
using net::Split;
using Words = std::vector<std::string_view>;

// The text may have 256 KiB. MostFormats is compared with all the words of an "m=" line, of which
// three come before the formats, so 125 formats fit.
constexpr size_t MostBytes = 256 << 10, MostFormats = 128;
// The order must be that of MediaKind: ReadSection turns an index into a kind, and WriteSection
// does the reverse.
constexpr std::string_view KindNames[] = {"video", "audio", "application"};
constexpr std::string_view MidExtension = "urn:ietf:params:rtp-hdrext:sdes:mid";

// Accepts only ASCII letters, digits and the given marks. Values that pass can be written into a
// line of SDP again, since they can't contain a space or a line break unless `marks` does. Setting
// bit 0x20 turns "A" into "a", so one range covers both cases, whatever the locale.
bool IsToken(std::string_view text, std::string_view marks, size_t shortest, size_t longest) {
  return text.size() >= shortest && text.size() <= longest && std::ranges::all_of(text, [&](char c) {
           return (c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || marks.find(c) != marks.npos;
         });
}

// A block has the lines before the first "m=", or one of those and what follows it.
struct Block {
  // ReadSection makes sure that there are at least four words before the others use them by index.
  Words media; // of the "m=" line: kind, port, protocol, formats
  Words attributes;

  // Returns what follows the prefix in each attribute that has it.
  Words All(std::string_view prefix) const {
    Words values;
    for (const std::string_view attribute : attributes)
      if (attribute.starts_with(prefix)) values.push_back(attribute.substr(prefix.size()));
    return values;
  }
  // An absent attribute and an empty one both give an empty text.
  std::string_view First(std::string_view prefix) const {
    const Words values = All(prefix);
    return values.empty() ? "" : values.front();
  }
  bool Has(std::string_view attribute) const { return std::ranges::count(attributes, attribute); }

  // The space ends the number, so that format 96 doesn't match the line of another that merely
  // starts with 96. From "rtpmap:96 H264/90000" this returns "H264/90000".
  std::string_view Codec(std::string_view format) const { return First("rtpmap:" + std::string(format) + " "); }
  // The parameters are treated as the attributes of a temporary block, so that First can search
  // them. For "fmtp:96 packetization-mode=1;profile-level-id=42e01f" and the prefix
  // "profile-level-id=", the result is "42e01f". It still points into the original text, so it
  // outlives the block.
  std::string_view Parameter(std::string_view format, std::string_view prefix) const {
    return Block{{}, Split(First("fmtp:" + std::string(format) + " "), ';')}.First(prefix);
  }
};

std::vector<Block> SplitBlocks(std::string_view text) {
  // The first block stands for the session and exists even if the text has no attributes, so
  // blocks[0] is always valid.
  std::vector<Block> blocks(1);
  for (std::string_view line : Split(text, '\n')) {
    // Lines may end in CRLF or in a bare LF.
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.starts_with("m=")) blocks.push_back({Split(line.substr(2), ' '), {}});
    if (line.starts_with("a=")) blocks.back().attributes.push_back(line.substr(2));
  }
  return blocks;
}

// RFC 5761 keeps 64 to 95 free, and the numbers below 35 have fixed meanings.
std::optional<uint32_t> PayloadType(std::string_view format) {
  // An unreadable number becomes 0, which is in neither range.
  const uint32_t number = ParseNumber<uint32_t>(format).value_or(0);
  return (number >= 35 && number <= 63) || (number >= 96 && number <= 127) ? std::optional(number) : std::nullopt;
}

// Returns 0 for a format that we can't use. Of H.264 we prefer the profile that every browser has.
int Rank(const Block& block, MediaKind kind, std::string_view format) {
  if (!PayloadType(format)) return 0;
  if (kind == MediaKind::Audio) return EqualsIgnoringCase(block.Codec(format), "opus/48000/2");
  if (!EqualsIgnoringCase(block.Codec(format), "H264/90000")) return 0;
  // WriteCodec always announces mode 1, so a format with another mode, or with none stated, can't
  // be used.
  if (block.Parameter(format, "packetization-mode=") != "1") return 0;
  // The first four digits give the profile and its constraints, the last two the level. So 42e01f
  // and 42e034 both rank 2, and 640c1f ranks 1.
  return EqualsIgnoringCase(block.Parameter(format, "profile-level-id=").substr(0, 4), "42e0") ? 2 : 1;
}

bool ReadCodec(const Block& block, Section& section) {
  const Words formats(block.media.begin() + 3, block.media.end());
  const auto rank = [&](std::string_view format) { return Rank(block, section.kind, format); };
  // There is at least one format, so the result can be dereferenced. Of equal ranks the first
  // wins, which respects the peer's order. If 96 is VP8, 97 is H.264 with profile 640c1f and 102
  // is H.264 with 42e01f, their ranks are 0, 1 and 2, and 102 is taken.
  const std::string_view best = *std::ranges::max_element(formats, {}, rank);
  if (!rank(best)) return false;
  // A rank above 0 implies that PayloadType has accepted the format.
  section.payloadType = *PayloadType(best);
  if (section.kind == MediaKind::Audio) return true;
  // A profile of any other form is left empty, and WriteCodec then writes none.
  if (const auto profile = block.Parameter(best, "profile-level-id="); IsToken(profile, "", 6, 6))
    section.profile = profile;
  // A retransmission format belongs to the codec that its "apt" names, so those for other formats
  // are passed over.
  for (const std::string_view format : formats)
    if (EqualsIgnoringCase(block.Codec(format), "rtx/90000") && block.Parameter(format, "apt=") == best)
      section.rtxPayloadType = PayloadType(format);
  return true;
}

// Names the peer's first format when we can use none of them, so that the section can keep its
// place in the bundle. Without an "rtpmap" line there is no name, and so no result.
std::optional<ForeignCodec> FirstCodec(const Block& block) {
  const std::optional<uint32_t> type = ParseNumber<uint32_t>(block.media[3]);
  const std::string_view name = block.Codec(block.media[3]);
  return type && IsToken(name, "/-", 1, 40) ? std::optional(ForeignCodec{*type, std::string(name)}) : std::nullopt;
}

// webrtcbin takes an SSRC of 0 for none.
std::optional<uint32_t> Ssrc(std::string_view text) {
  const std::optional<uint32_t> number = ParseNumber<uint32_t>(text);
  return number == 0u ? std::nullopt : number;
}

void ReadSources(const Block& block, Section& section) {
  // "ssrc-group:FID 1111 2222" means that 2222 retransmits what 1111 sends. Without such a pair,
  // the first "ssrc:" line names the only source that we use.
  Words sources = Split(block.First("ssrc-group:FID "), ' ');
  if (sources.size() == 2)
    section.rtxSsrc = Ssrc(sources[1]);
  else
    sources = Split(block.First("ssrc:"), ' ');
  if (!sources.empty()) section.ssrc = Ssrc(sources[0]);
}

// The number may be followed by a direction.
std::optional<uint32_t> FindMidExtension(const Block& block) {
  // An id has four bits in that form. 0 is for padding and 15 is reserved.
  constexpr uint32_t Last = 14; // of the one-byte form
  for (const std::string_view line : block.All("extmap:")) {
    const Words words = Split(line, ' ');
    if (words.size() < 2 || words[1] != MidExtension) continue;
    const std::optional<uint32_t> number = ParseNumber<uint32_t>(words[0]);
    if (number && *number >= 1 && *number <= Last) return number;
  }
  return std::nullopt;
}

// Returning nothing makes ParseDescription refuse everything. A section that is merely of no use
// to us is returned with isUsable false.
std::optional<Section> ReadSection(const Block& block, const Words& bundle) {
  if (block.media.size() < 4 || block.media.size() > MostFormats) return std::nullopt;
  const auto kind = std::ranges::find(KindNames, block.media[0]);
  const std::string_view mid = block.First("mid:");
  if (kind == std::end(KindNames) || !IsToken(mid, "-_.", 1, 32)) return std::nullopt;

  Section section = {.kind = MediaKind(kind - KindNames), .mid = std::string(mid)};
  // Port 0 rejects a section, except that one marked "bundle-only" has it by design. Everything
  // shares one transport, so a section outside the bundle can't be used either.
  section.isUsable = (block.media[1] != "0" || block.Has("bundle-only")) && std::ranges::count(bundle, mid);
  if (section.kind == MediaKind::Data) {
    // There are two notations. The older has the port in the "m=" line and the use in
    // "sctpmap:5000 webrtc-datachannel 1024"; the newer has the use in the "m=" line and the port
    // in "sctp-port:5000". FormatDescription answers in the one that was read.
    section.usesSctpMap = EqualsIgnoringCase(block.media[2], "DTLS/SCTP");
    const std::string_view port = section.usesSctpMap ? block.media[3] : block.First("sctp-port:");
    // Without a readable port, the default of Section stays.
    section.sctpPort = ParseNumber<uint16_t>(port).value_or(section.sctpPort);
    const std::string_view use =
        section.usesSctpMap ? block.First("sctpmap:" + std::string(port) + " ") : block.media[3];
    section.isUsable &= use.starts_with("webrtc-datachannel") && section.sctpPort != 0;
    return section;
  }
  // Only a section that is otherwise usable gets a foreign codec. One that the peer has rejected
  // stays out of the bundle.
  if (section.isUsable && !ReadCodec(block, section)) {
    section.isUsable = false;
    section.foreignCodec = FirstCodec(block);
  }
  // Directions are those of the side that wrote the description. With no direction attribute, a
  // section goes both ways, as SDP prescribes.
  section.sends = section.isUsable && !block.Has("recvonly") && !block.Has("inactive");
  section.receives = section.isUsable && !block.Has("sendonly") && !block.Has("inactive");
  ReadSources(block, section);
  section.midExtension = FindMidExtension(block);
  return section;
}

bool ReadTransport(const Block& session, const Block& media, Description& description) {
  // An attribute of the media section overrides the session's, which is only a default.
  const auto all = [&](std::string_view prefix) {
    const Words own = media.All(prefix);
    return own.empty() ? session.All(prefix) : own;
  };
  const auto first = [&](std::string_view prefix) { return all(prefix).empty() ? "" : all(prefix).front(); };
  description.iceUser = first("ice-ufrag:");
  description.icePassword = first("ice-pwd:");
  description.setup = first("setup:");
  // Fingerprints with other hashes are passed over, since the formatted description can name only
  // SHA-256.
  for (const std::string_view line : all("fingerprint:"))
    if (const Words words = Split(line, ' '); words.size() == 2 && EqualsIgnoringCase(words[0], "sha-256"))
      description.fingerprint = words[1];
  for (const std::string_view candidate : media.All("candidate:"))
    description.candidates.push_back("candidate:" + std::string(candidate));

  // SHA-256 has 32 bytes. Each is two hex digits, with a colon between neighbours, which makes 95
  // characters.
  constexpr size_t FingerprintLength = 32 * 3 - 1;
  // ICE itself demands at least 4 characters for the user and 22 for the password.
  return IsToken(description.iceUser, "+/", 4, 256) && IsToken(description.icePassword, "+/", 22, 256) &&
         IsToken(description.fingerprint, ":", FingerprintLength, FingerprintLength) &&
         (description.setup == "actpass" || description.setup == "active" || description.setup == "passive");
}

// In a bundle, each of these numbers and names must mean one thing.
bool IsUnambiguous(const Description& description) {
  std::set<std::string> mids;
  std::set<uint32_t> sources, video, audio, rtx;
  for (const Section& section : description.sections) {
    // Mids must differ even among unusable sections, since the bundle refers to sections by mid.
    if (!mids.insert(section.mid).second) return false;
    if (!section.isUsable || section.kind == MediaKind::Data) continue;
    // A source can belong to one section only, whether it sends media or retransmissions.
    for (const auto& ssrc : {section.ssrc, section.rtxSsrc})
      if (ssrc && !sources.insert(*ssrc).second) return false;
    (section.kind == MediaKind::Video ? video : audio).insert(section.payloadType);
    if (section.rtxPayloadType) rtx.insert(*section.rtxPayloadType);
  }
  // Sections of one kind may share a payload type, but video, audio and retransmission may not.
  // The sizes are added before merging, because merge moves elements and leaves duplicates behind.
  // Video {96}, audio {96} and rtx {97} add up to 3 but merge into 2, so they are refused.
  const size_t separately = video.size() + audio.size() + rtx.size();
  video.merge(audio);
  video.merge(rtx);
  return video.size() == separately;
}

std::nullopt_t Refuse(const char* reason) {
  CompanionLog("[WEBRTC] a session description is refused: %s", reason);
  return std::nullopt;
}

// A section with a foreign codec keeps its port and its place in the bundle, though no media flows
// in it.
bool IsInBundle(const Section& section) { return section.isUsable || section.foreignCodec; }

void WriteCodec(std::ostream& out, const Section& section) {
  const uint32_t type = section.payloadType;
  if (const auto& foreign = section.foreignCodec) {
    out << "a=rtpmap:" << foreign->payloadType << ' ' << foreign->name << '\n';
    return;
  }
  if (section.kind == MediaKind::Audio) {
    out << "a=rtpmap:" << type << " opus/48000/2\n";
    out << "a=fmtp:" << type << " stereo=1;useinbandfec=1\n";
    return;
  }
  out << "a=rtpmap:" << type << " H264/90000\n";
  for (const char* feedback : {"nack", "nack pli", "ccm fir", "goog-remb"})
    out << "a=rtcp-fb:" << type << ' ' << feedback << '\n';
  out << "a=fmtp:" << type << " packetization-mode=1";
  // An unknown profile is left out rather than made up.
  if (!section.profile.empty()) out << ";level-asymmetry-allowed=1;profile-level-id=" << section.profile;
  out << '\n';
  if (!section.rtxPayloadType) return;
  out << "a=rtpmap:" << *section.rtxPayloadType << " rtx/90000\n";
  out << "a=fmtp:" << *section.rtxPayloadType << " apt=" << type << '\n';
}

// The two tracks of a session are one stream, which a browser plays in sync. They stay announced while the call is
// held: Chromium would mute audio that comes back.
void WriteSources(std::ostream& out, const Section& section, uint32_t session, uint32_t origin) {
  if (!section.isUsable || !section.ssrc) return;
  out << "a=msid:session" << session << " track" << *section.ssrc << '\n';
  const bool hasRtx = section.rtxPayloadType && section.rtxSsrc;
  // With source 1111 and retransmission 2222 this gives "ssrc-group:FID 1111 2222", the order in
  // which ReadSources expects them. The shared cname marks all sources as coming from one sender.
  if (hasRtx) out << "a=ssrc-group:FID " << *section.ssrc << ' ' << *section.rtxSsrc << '\n';
  out << "a=ssrc:" << *section.ssrc << " cname:" << origin << '\n';
  if (hasRtx) out << "a=ssrc:" << *section.rtxSsrc << " cname:" << origin << '\n';
}

void WriteSection(std::ostream& out, const Description& description, size_t index, uint32_t origin) {
  const Section& section = description.sections[index];
  // Port 9 is a mere placeholder, since ICE finds the real address. Port 0 rejects the section,
  // which is still written because an answer must match its offer line by line.
  out << "m=" << KindNames[size_t(section.kind)] << (IsInBundle(section) ? " 9 " : " 0 ");
  if (section.kind == MediaKind::Data && section.usesSctpMap)
    out << "DTLS/SCTP " << section.sctpPort;
  else if (section.kind == MediaKind::Data)
    out << "UDP/DTLS/SCTP webrtc-datachannel";
  else
    out << "UDP/TLS/RTP/SAVPF " << (section.foreignCodec ? section.foreignCodec->payloadType : section.payloadType);
  if (section.rtxPayloadType && !section.foreignCodec) out << ' ' << *section.rtxPayloadType;
  out << "\nc=IN IP4 0.0.0.0\na=mid:" << section.mid << '\n';
  // Each section repeats the same transport values, as all of them share one connection.
  out << "a=ice-ufrag:" << description.iceUser << "\na=ice-pwd:" << description.icePassword << '\n';
  out << "a=fingerprint:sha-256 " << description.fingerprint << "\na=setup:" << description.setup << '\n';
  if (section.kind == MediaKind::Data) {
    if (section.usesSctpMap)
      out << "a=sctpmap:" << section.sctpPort << " webrtc-datachannel 1024\n";
    else
      out << "a=sctp-port:" << section.sctpPort << '\n';
    return;
  }
  // The first index is `sends`, the second `receives`: false and true give "recvonly".
  constexpr const char* Directions[2][2] = {{"inactive", "recvonly"}, {"sendonly", "sendrecv"}};
  out << "a=" << Directions[section.sends][section.receives] << "\na=rtcp-mux\n";
  if (section.midExtension) out << "a=extmap:" << *section.midExtension << ' ' << MidExtension << '\n';
  WriteCodec(out, section);
  WriteSources(out, section, description.SessionOf(index), origin);
}

bool IsNumericAddress(std::string_view text) {
  // This has room for either family. inet_pton needs a terminated string, which a view doesn't
  // guarantee. Host names fail here, so checking a candidate never leads to a lookup.
  in6_addr address;
  const std::string terminated(text);
  return IsToken(text, ".:", 2, INET6_ADDRSTRLEN) && (inet_pton(AF_INET, terminated.c_str(), &address) == 1 ||
                                                      inet_pton(AF_INET6, terminated.c_str(), &address) == 1);
}

} // namespace

uint32_t Description::SessionOf(size_t section) const {
  // Counts the earlier sections of the same kind, so the first video and the first audio both
  // belong to session 0. In the order video, audio, video, the last one is in session 1.
  return uint32_t(
      std::ranges::count(sections.begin(), sections.begin() + section, sections[section].kind, &Section::kind));
}

uint32_t Description::Count(MediaKind kind) const {
  return uint32_t(std::ranges::count(sections, kind, &Section::kind));
}

std::optional<Description> ParseDescription(std::string_view text) {
  if (!text.starts_with("v=0") || text.size() > MostBytes) return Refuse("it is no SDP, or too long");
  const std::vector<Block> blocks = SplitBlocks(text);
  // The limit allows for the session's own block, one data section, and a video and an audio
  // section for each session. How they divide among the kinds is checked below.
  if (blocks.size() > 2 * MostSessions + 2) return Refuse("too many sections");
  const Words bundle = Split(blocks[0].First("group:BUNDLE "), ' ');
  Description description;
  for (size_t index = 1; index < blocks.size(); ++index) {
    const std::optional<Section> section = ReadSection(blocks[index], bundle);
    if (!section) return Refuse("a section is malformed");
    description.sections.push_back(*section);
  }
  const auto& sections = description.sections;
  if (description.Count(MediaKind::Video) > MostSessions || description.Count(MediaKind::Audio) > MostSessions ||
      description.Count(MediaKind::Data) > 1)
    return Refuse("too many sections");
  // This must come before bundle[0] is read: a usable section has its mid in the bundle, so the
  // bundle can't be empty afterwards.
  if (std::ranges::none_of(sections, &Section::isUsable)) return Refuse("no bundle with H.264, Opus or data");
  // The first mid of the bundle decides whose transport all of them use. Its block is one further
  // on than its section, because blocks[0] is the session's.
  description.transportSection = size_t(std::ranges::find(sections, bundle[0], &Section::mid) - sections.begin());
  if (description.transportSection == sections.size() ||
      !ReadTransport(blocks[0], blocks[description.transportSection + 1], description))
    return Refuse("its ICE or DTLS attributes are missing or malformed");
  if (!IsUnambiguous(description)) return Refuse("a mid, SSRC or payload type has two meanings");
  return description;
}

std::string FormatDescription(const Description& description, uint32_t origin, uint32_t version) {
  std::ostringstream out;
  // Another locale could group digits, and turn 1234567 into "1,234,567".
  out.imbue(std::locale::classic());
  // Announcing "trickle" tells the peer that candidates follow separately.
  out << "v=0\no=- " << origin << ' ' << version << " IN IP4 0.0.0.0\ns=-\nt=0 0\na=ice-options:trickle\n";
  out << "a=group:BUNDLE";
  for (const Section& section : description.sections)
    if (IsInBundle(section)) out << ' ' << section.mid;
  out << '\n';
  for (size_t index = 0; index < description.sections.size(); ++index) WriteSection(out, description, index, origin);

  std::string text;
  // Everything above writes bare line feeds; SDP wants CRLF.
  for (const char letter : out.view()) {
    if (letter == '\n') text += '\r';
    text += letter;
  }
  return text;
}

// Returns the candidate rebuilt from its first eight words, or nothing if one of them is
// unacceptable. Extensions are dropped: what ends in "typ host generation 0" comes back ending in
// "typ host".
std::optional<std::string> CheckCandidate(std::string_view candidate) {
  // The order is that of the words in a candidate, and Count is their number, 8.
  enum Field { Foundation, Component, Transport, Priority, Address, Port, TypeMark, Type, Count };
  constexpr std::string_view Prefix = "candidate:", Types[] = {"host", "srflx", "prflx", "relay"};
  if (!candidate.starts_with(Prefix)) return std::nullopt;
  const Words words = Split(candidate.substr(Prefix.size()), ' ');
  // The count is checked first, since the other tests index the words. Only component 1 is
  // accepted, because RTCP shares the port of RTP. A priority or port that is 0 or unreadable
  // fails.
  if (words.size() < Count || !IsToken(words[Foundation], "+/", 1, 32) || words[Component] != "1" ||
      !EqualsIgnoringCase(words[Transport], "udp") || !ParseNumber<uint32_t>(words[Priority]).value_or(0) ||
      !IsNumericAddress(words[Address]) || !ParseNumber<uint16_t>(words[Port]).value_or(0) ||
      words[TypeMark] != "typ" || !std::ranges::count(Types, words[Type]))
    return std::nullopt;
  std::string text(Prefix);
  for (size_t field = 0; field < Count; ++field) text.append(field ? " " : "").append(words[field]);
  return text;
}

} // namespace orva::webrtc
