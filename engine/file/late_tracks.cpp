/*
 * Searches a transport stream at places spread over the file for what its start lacks.
 * ListLateTracks puts the fullest matching table in place of the first one. DescribeLateTracks
 * opens the file anew at packets of tracks without a format, and passes on what their analysis
 * finds. Both use FindPacket, and differ in the test that they give it.
 */
#include "engine/file/late_tracks.h"

#include "engine/pmt.h"
#include "engine/transport_packet.h"

#include <algorithm>

namespace orva::source {
namespace {

constexpr uint64_t SearchedBytes = 1 << 20; // Tables come several times a second, and so do packets.

// Returns places all over the file, from each of which the search reads on.
std::vector<uint64_t> PlacesIn(const FileBytes& bytes) {
  constexpr uint64_t Intervals = 16;
  std::vector<uint64_t> places;
  for (uint64_t number = 0; number <= Intervals; ++number) {
    // The last place is 1 MiB before the end. A file of 17 MiB is searched from 0, 1, 2 and so on
    // up to 16 MiB, one of at most 1 MiB just from 0.
    const uint64_t place = (bytes.Size() - std::min(bytes.Size(), SearchedBytes)) * number / Intervals;
    if (places.empty() || place > places.back()) places.push_back(place);
  }
  return places;
}

struct TransportPacket {
  uint64_t position;
  std::vector<uint8_t> bytes;
};

// Returns the next table from there on that `isWanted` accepts.
template <class IsWanted>
std::optional<TransportPacket> FindPacket(const FileBytes& bytes, uint64_t position, IsWanted isWanted) {
  constexpr size_t BytesToTell = 3 * LargestTransportPacketBytes;
  std::vector<uint8_t> block(64 << 10);
  for (const uint64_t end = position + SearchedBytes; position < end;) {
    const Bytes part = Bytes(block).first(bytes.Read(position, block));
    size_t at = 0;
    // Without a distance there is no packet at this byte, so the search moves on by one until it
    // is in step again. The rest of a block that is too short to tell is read again with the next
    // one.
    for (size_t distance; at + BytesToTell < part.size(); at += std::max<size_t>(distance, 1)) {
      distance = TransportPacketDistance(part.subspan(at));
      const Bytes packet = part.subspan(at, TransportPacketBytes);
      if (distance && isWanted(packet)) return TransportPacket{position + at, {packet.begin(), packet.end()}};
    }
    // No step was possible, so too little is left of the file. Going on would read the same bytes
    // forever.
    if (!at) break;
    position += at;
  }
  return std::nullopt;
}

StreamTypes TableIn(Bytes packet) { return ReadPmt(ReadUnitStart(packet)); }

} // namespace

std::vector<Patch> ListLateTracks(const FileBytes& bytes) {
  const auto first = FindPacket(bytes, 0, [](Bytes packet) { return !TableIn(packet).empty(); });
  if (!first) return {};
  Patch patch = {first->position, first->bytes};
  StreamTypes known = TableIn(first->bytes);
  const auto listsMore = [&](Bytes packet) {
    if (PidOf(packet) != PidOf(first->bytes)) return false;
    const StreamTypes streams = TableIn(packet);
    // `known` grows with each table that is accepted. A table that has more streams but lacks a
    // known one is passed over, so the patch doesn't take away a track that the start lists.
    return streams.size() > known.size() && std::ranges::includes(streams, known);
  };
  for (const uint64_t place : PlacesIn(bytes)) {
    const std::optional<TransportPacket> fuller = FindPacket(bytes, place, listsMore);
    if (!fuller) continue;
    known = TableIn(fuller->bytes);
    patch.bytes = fuller->bytes;
  }
  if (patch.bytes == first->bytes) return {};
  constexpr size_t CounterAt = 3;
  constexpr uint8_t CounterBits = 15;
  // The low four bits count the packets of a PID. Keeping those of the replaced packet avoids a
  // gap in the count: 0x15 at first and 0x1a later give 0x15.
  patch.bytes[CounterAt] = (patch.bytes[CounterAt] & ~CounterBits) | (first->bytes[CounterAt] & CounterBits);
  return {std::move(patch)};
}

void DescribeLateTracks(const std::shared_ptr<FileBytes>& bytes, Demuxer& demuxer) {
  const auto isOfLateTrack = [&](Bytes packet) {
    const auto isLate = [&](const StreamInfo& stream) {
      return stream.LacksFormat() && uint32_t(stream.id) == PidOf(packet);
    };
    return std::ranges::any_of(demuxer.Streams(), isLate) && !ReadUnitStart(packet).empty();
  };
  for (const uint64_t place : PlacesIn(*bytes)) {
    // Asked again at each place, as Describe may have completed the last track by then.
    if (std::ranges::none_of(demuxer.Streams(), &StreamInfo::LacksFormat)) return;
    const std::optional<TransportPacket> packet = FindPacket(*bytes, place, isOfLateTrack);
    FileInput input(bytes);
    if (!packet || input.Open({.format = "mpegts", .splice = Splice{0, packet->position}})) continue;
    (void)input.demuxer.AnalyzePatiently(); // what it finds despite an error is worth a try
    for (const StreamInfo& stream : input.demuxer.Streams())
      if (!stream.LacksFormat()) demuxer.Describe(stream);
  }
}

} // namespace orva::source
