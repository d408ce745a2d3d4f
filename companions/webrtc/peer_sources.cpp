#include "companions/webrtc/peer_sources.h"

#include <algorithm>
#include <array>
#include <string_view>

#include <gst/rtp/gstrtcpbuffer.h>

namespace orva::webrtc {
namespace {

constexpr size_t MostKnown = 8 * MostSessions;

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

void PeerSources::Renumber(Description& remote) const {
  uint32_t number = first;
  for (Section& section : remote.sections) {
    section.ssrc = number++;
    section.rtxSsrc = number++;
  }
}

void PeerSources::Set(const Description& remote) {
  const std::lock_guard guard(lock);
  sections = remote.sections;
  std::erase_if(shown, [&](const auto& each) {
    const size_t section = SectionOf(each.second); // which the peer may have taken back
    return section >= sections.size() || sections[section].ssrc || !sections[section].isUsable;
  });
  for (uint32_t number = first; const Section& section : sections) {
    if (section.isUsable && section.ssrc) shown[*section.ssrc] = number;
    if (section.isUsable && section.rtxSsrc) shown[*section.rtxSsrc] = number + 1;
    number += 2;
  }
}

std::optional<MediaKind> PeerSources::KindOf(uint32_t number) const {
  const std::lock_guard guard(lock);
  const size_t section = SectionOf(number);
  return section < sections.size() ? std::optional(sections[section].kind) : std::nullopt;
}

bool PeerSources::Admit(GstBuffer*& rtp) {
  const call::RtpHeader header(rtp);
  std::unique_lock guard(lock);
  const std::optional<uint32_t> number = NumberShown(rtp, header);
  if (!number) return false;
  latest[*number] = header.source;
  const MediaKind kind = sections[SectionOf(*number)].kind;
  guard.unlock();
  rtp = gst_buffer_make_writable(rtp);
  const uint32_t written = g_htonl(*number);
  gst_buffer_fill(rtp, call::RtpHeader::SourceOffset, &written, sizeof written);
  if (kind != MediaKind::Video) return true;
  const size_t bytes = gst_buffer_get_size(rtp);
  const auto now = std::chrono::steady_clock::now();
  if ((*number - first) % 2)
    path->TakeRepeated(bytes, now);
  else
    path->Take({*number, header.time, header.sequenceNumber, bytes}, now);
  return true;
}

// The caller holds the lock. A packet that doesn't name its section belongs to the first that uses its payload type and
// has no source yet. With none left, the peer has changed its number.
std::optional<uint32_t> PeerSources::NumberShown(GstBuffer* rtp, const call::RtpHeader& header) {
  if (const auto known = shown.find(header.source); known != shown.end()) return known->second;
  std::optional<uint32_t> found;
  for (uint32_t number = first; const Section& section : sections) {
    const uint32_t ours = number + (section.rtxPayloadType == header.payloadType);
    number += 2;
    if (!section.isUsable || section.ssrc || section.kind == MediaKind::Data) continue;
    if (section.payloadType != header.payloadType && section.rtxPayloadType != header.payloadType) continue;
    const std::string mid = section.midExtension ? ReadExtension(rtp, *section.midExtension) : "";
    if (!mid.empty() && mid != section.mid) continue;
    if (!found || latest.contains(*found)) found = ours;
  }
  if (!found || shown.size() >= MostKnown) return std::nullopt;
  return shown[header.source] = *found;
}

// webrtcbin forgets the section of a source that leaves, or that only reports for a while. That matters until the first
// packet is through. So none leaves, and those without packets report as 0, which webrtcbin takes for no source.
bool PeerSources::RenumberFromPeer(GstBuffer*& rtcp) const {
  const std::lock_guard guard(lock);
  rtcp = gst_buffer_make_writable(rtcp);
  GstMapInfo map;
  if (!gst_buffer_map(rtcp, &map, GST_MAP_READWRITE)) return true;
  for (size_t at = 0, words = 0; at + 8 <= map.size; at += 4 + 4 * words) {
    words = GST_READ_UINT16_BE(map.data + at + 2);
    if (!words) continue;
    const auto sender = shown.find(GST_READ_UINT32_BE(map.data + at + 4));
    const bool isKnown = sender != shown.end() && latest.contains(sender->second);
    GST_WRITE_UINT32_BE(map.data + at + 4, isKnown && map.data[at + 1] != GST_RTCP_TYPE_BYE ? sender->second : 0);
  }
  gst_buffer_unmap(rtcp, &map);
  return true;
}

// In every RTCP message the numbers stand in words of their own, and it is not likely that another has the same value.
bool PeerSources::RenumberToPeer(GstBuffer*& rtcp) const {
  const std::lock_guard guard(lock);
  rtcp = gst_buffer_make_writable(rtcp);
  GstMapInfo map;
  if (!gst_buffer_map(rtcp, &map, GST_MAP_READWRITE)) return true;
  for (size_t at = 0; at + 4 <= map.size; at += 4)
    if (const auto found = latest.find(GST_READ_UINT32_BE(map.data + at)); found != latest.end())
      GST_WRITE_UINT32_BE(map.data + at, found->second);
  gst_buffer_unmap(rtcp, &map);
  return true;
}

} // namespace orva::webrtc
