/*
 * Examines transport packets to find program tables and to hold back early frames, and carries a
 * damage mark over to the next packet of a stream. FindBeginning does the parsing for both FindPmt
 * and TransportOpening, while DamageMarks works on demuxed packets, independently of them.
 */
#include "engine/network/source/transport_frames.h"

#include "engine/transport_packet.h"

namespace orva::source {
namespace {

enum class Beginning { None, Frame, Pat, Pmt, OtherSection };

// Tells what begins in a transport packet, and removes what is in front of it.
Beginning FindBeginning(std::string_view& packet) {
  constexpr uint8_t BeginsUnit = 0x40, HasAdaptation = 0x20;
  constexpr char Pat = 0, Pmt = 2;
  constexpr std::string_view FrameStart("\0\0\1", 3);
  // The header has 4 bytes, and an adaptation field adds its length byte and that many more. A
  // length of 7 gives 12, and 183 gives 188, which leaves no payload.
  const size_t start = packet[3] & HasAdaptation ? 5u + uint8_t(packet[4]) : 4u;
  if (!(packet[1] & BeginsUnit) || start >= packet.size()) return Beginning::None;
  packet.remove_prefix(start);
  if (packet.starts_with(FrameStart)) return Beginning::Frame;
  const size_t section = 1u + uint8_t(packet[0]); // behind the pointer field
  if (section >= packet.size()) return Beginning::None;
  packet.remove_prefix(section);
  if (packet[0] == Pat) return Beginning::Pat;
  return packet[0] == Pmt ? Beginning::Pmt : Beginning::OtherSection;
}

} // namespace

std::string_view FindPmt(std::string_view packets) {
  for (; packets.size() >= TransportPacketBytes; packets.remove_prefix(TransportPacketBytes))
    if (std::string_view content = packets.substr(0, TransportPacketBytes); FindBeginning(content) == Beginning::Pmt)
      return content;
  return {};
}

std::string_view TransportOpening::Filter(std::string_view packet, std::string_view payload) {
  constexpr char HasPadding = 0x20;
  if (hasPmt) return packet;
  kept = packet.substr(0, size_t(payload.data() - packet.data()));
  // What is passed on ends with a whole transport packet, so the RTP header must not announce
  // padding behind it.
  kept[0] &= ~HasPadding;
  for (; payload.size() >= TransportPacketBytes; payload.remove_prefix(TransportPacketBytes)) {
    const std::string_view each = payload.substr(0, TransportPacketBytes);
    std::string_view content = each;
    const Beginning beginning = FindBeginning(content);
    hasPat |= beginning == Beginning::Pat;
    // A PMT counts only once a PAT has come, in this call or an earlier one. From that packet on,
    // frames are kept too.
    hasPmt |= hasPat && beginning == Beginning::Pmt;
    if (hasPmt || beginning != Beginning::Frame) kept += each;
  }
  return kept;
}

bool DamageMarks::Move(SourcePacket& packet) {
  const bool isMarked = packet.libav->flags & AV_PKT_FLAG_CORRUPT;
  // `marked` is read before it is updated, since an unmarked packet erases the very entry that
  // makes it damaged. After one mark, that packet and the next of its stream are both reported.
  const bool isDamaged = isMarked || marked.contains(packet.Stream());
  isMarked ? void(marked.insert(packet.Stream())) : void(marked.erase(packet.Stream()));
  packet.libav->flags &= ~AV_PKT_FLAG_CORRUPT;
  if (isDamaged) packet.libav->flags |= AV_PKT_FLAG_CORRUPT;
  return isDamaged;
}

} // namespace orva::source
