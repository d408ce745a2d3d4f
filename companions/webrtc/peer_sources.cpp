#include "companions/webrtc/peer_sources.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace orva::webrtc {
namespace {

constexpr size_t MostRenumbered = 4 * MostSessions;

// Returns the value of a header extension in the one-byte form of RFC 8285, which is all that browsers use.
std::string ReadExtension(GstBuffer* rtp, uint32_t id) {
  constexpr uint16_t OneByteForm = 0xBEDE;
  constexpr uint8_t ExtensionBit = 0x10, CountBits = 0x0F;
  std::array<uint8_t, 256> bytes = {};
  const size_t size = gst_buffer_extract(rtp, 0, bytes.data(), bytes.size());
  size_t at = call::RtpHeader::Size + 4 * (bytes[0] & CountBits);
  if (!(bytes[0] & ExtensionBit) || at + 4 > size || GST_READ_UINT16_BE(&bytes[at]) != OneByteForm) return {};
  const size_t end = std::min(size, at + 4 + 4 * size_t(GST_READ_UINT16_BE(&bytes[at + 2])));
  for (at += 4; at < end;) {
    const size_t length = bytes[at] ? (bytes[at] & 15) + 1 : 0; // a zero is padding
    if (bytes[at] >> 4 == id && length && at + 1 + length <= end)
      return {reinterpret_cast<const char*>(&bytes[at + 1]), length};
    at += 1 + length;
  }
  return {};
}

} // namespace

void PeerSources::Set(const Description& remote) {
  const std::lock_guard guard(lock);
  sources.clear();
  unannounced.clear();
  for (const Section& section : remote.sections) {
    if (!section.isUsable) continue;
    if (section.ssrc) sources[*section.ssrc] = {section.kind, /*isRepeating=*/false};
    if (section.rtxSsrc) sources[*section.rtxSsrc] = {section.kind, /*isRepeating=*/true};
    if (section.hasInventedSources) unannounced.push_back(section);
  }
}

std::optional<MediaKind> PeerSources::KindOf(uint32_t number) const {
  const std::lock_guard guard(lock);
  const auto found = sources.find(number);
  return found == sources.end() ? std::nullopt : std::optional(found->second.kind);
}

bool PeerSources::Admit(GstBuffer*& rtp) {
  const call::RtpHeader header(rtp);
  uint32_t number = header.source;
  std::unique_lock guard(lock);
  auto source = sources.find(number);
  if (source == sources.end()) {
    const std::optional<uint32_t> known = NumberShown(rtp, header);
    if (!known || (source = sources.find(number = *known)) == sources.end()) return false;
    rtp = gst_buffer_make_writable(rtp);
    const uint32_t written = g_htonl(number);
    gst_buffer_fill(rtp, call::RtpHeader::SourceOffset, &written, sizeof written);
  }
  const auto [kind, isRepeating] = source->second;
  guard.unlock();
  if (kind != MediaKind::Video) return true;
  const size_t bytes = gst_buffer_get_size(rtp);
  const auto now = std::chrono::steady_clock::now();
  if (isRepeating)
    path->TakeRepeated(bytes, now);
  else
    path->Take({number, header.time, header.sequenceNumber, bytes}, now);
  return true;
}

// The caller holds the lock. A packet that doesn't name its section belongs to the first that uses its payload type and
// has no source yet. With none left, the peer has changed its number.
std::optional<uint32_t> PeerSources::NumberShown(GstBuffer* rtp, const call::RtpHeader& header) {
  if (const auto known = shown.find(header.source); known != shown.end()) return known->second;
  std::optional<uint32_t> found;
  for (const Section& section : unannounced) {
    const std::optional<uint32_t> ours = section.payloadType == header.payloadType      ? section.ssrc
                                         : section.rtxPayloadType == header.payloadType ? section.rtxSsrc
                                                                                        : std::nullopt;
    const std::string mid = section.midExtension ? ReadExtension(rtp, *section.midExtension) : "";
    if (!ours || (!mid.empty() && mid != section.mid)) continue;
    if (!found || latest.contains(*found)) found = ours;
  }
  if (!found || shown.size() >= MostRenumbered) return std::nullopt;
  latest[*found] = header.source;
  return shown[header.source] = *found;
}

// In every RTCP message the numbers stand in words of their own, and it is not likely that another has the same value.
bool PeerSources::Renumber(GstBuffer*& rtcp, bool isToPeer) const {
  const std::lock_guard guard(lock);
  const std::map<uint32_t, uint32_t>& numbers = isToPeer ? latest : shown;
  if (numbers.empty()) return true;
  rtcp = gst_buffer_make_writable(rtcp);
  GstMapInfo map;
  if (!gst_buffer_map(rtcp, &map, GST_MAP_READWRITE)) return true;
  for (size_t at = 0; at + 4 <= map.size; at += 4)
    if (const auto found = numbers.find(GST_READ_UINT32_BE(map.data + at)); found != numbers.end())
      GST_WRITE_UINT32_BE(map.data + at, found->second);
  gst_buffer_unmap(rtcp, &map);
  return true;
}

} // namespace orva::webrtc
