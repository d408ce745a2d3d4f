// Reads and writes session descriptions, as far as our calls need them: one bundled transport with H.264, Opus and a
// data channel.
//
// webrtcbin asserts on much that a peer could send. So it never gets a peer's text, only one that is written here from
// the values that have passed the checks.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace orva::webrtc {

inline constexpr uint32_t MostSessions = 16; // pairs of video and audio

enum class MediaKind { Video, Audio, Data };

struct ForeignCodec {
  uint32_t payloadType;
  std::string name; // with clock rate and channels
};

// A section is one "m=" line with its attributes.
struct Section {
  MediaKind kind = MediaKind::Video;
  std::string mid = {};
  bool isUsable = true;               // false: it is rejected, outside the bundle, or lacks our codec
  bool sends = true, receives = true; // as its author sees it
  uint32_t payloadType = 0;
  std::optional<uint32_t> rtxPayloadType = {};
  std::string profile = {}; // H.264's profile-level-id; empty leaves it out
  std::optional<uint32_t> ssrc = {}, rtxSsrc = {};
  std::optional<uint32_t> midExtension = {}; // the RTP header extension in which its packets name the section
  // A section that lacks only our codec has this. It is answered as inactive: a browser can't lose the first of its
  // bundle.
  std::optional<ForeignCodec> foreignCodec = {};
  uint16_t sctpPort = 5000;
  bool usesSctpMap = false; // the port is written in the older form of data sections, which such a peer needs back
};

struct Description {
  std::string iceUser, icePassword;
  std::string fingerprint; // SHA-256 of the certificate: "AB:CD:..."
  std::string setup;       // "actpass", "active" or "passive"
  std::vector<Section> sections;
  std::vector<std::string> candidates; // those of the bundle's transport, unchecked; they are not written
  size_t transportSection = 0;         // the one whose transport the bundle uses

  // Returns the place of a section among those of its kind.
  uint32_t SessionOf(size_t section) const;
  uint32_t Count(MediaKind kind) const;
};

// Returns nothing, with a log line, for a description that is malformed or has nothing usable.
std::optional<Description> ParseDescription(std::string_view text);
// `origin` is the same in all descriptions of a call, and `version` grows.
std::string FormatDescription(const Description& description, uint32_t origin, uint32_t version);

// Writes "candidate:..." anew from its fields. Returns nothing for all but UDP candidates with a numeric address: a
// browser's names in .local can't be looked up, and its checks reveal the address anyway.
std::optional<std::string> CheckCandidate(std::string_view candidate);

} // namespace orva::webrtc
