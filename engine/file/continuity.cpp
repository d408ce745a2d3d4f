/*
 * Walks a transport stream from where the last call stopped, and notes for each PID where its
 * packet counter jumps and whether its codec changes. Check may be called again with a later end,
 * and TakeBreakBefore then consumes the breaks it has recorded.
 */
#include "engine/file/continuity.h"

#include "engine/transport_packet.h"

#include <algorithm>
#include <utility>

namespace orva::source {

void Continuity::Check(const FileBytes& bytes, uint64_t end) {
  constexpr size_t BytesToTell = 3 * LargestTransportPacketBytes;
  constexpr uint8_t HasPayload = 0x10, HasFields = 0x20, CounterBits = 15, StartsAnew = 0x80;
  constexpr uint32_t NullPid = 0x1FFF; // null packets have no counter
  constexpr int MostStrays = 2;        // in a sector of a card that still has an older recording
  std::vector<uint8_t> block(64 << 10);
  while (position < end) {
    const Bytes part = Bytes(block).first(bytes.Read(position, block));
    size_t at = 0;
    // The tail of a block is left for the next read, which starts there. Where no packet begins,
    // the search moves on by one byte.
    for (size_t distance; at + BytesToTell < part.size(); at += std::max<size_t>(distance, 1)) {
      const Bytes packet = part.subspan(at);
      distance = TransportPacketDistance(packet);
      const uint32_t pid = PidOf(packet), counter = packet[3] & CounterBits;
      if (!distance || !(packet[3] & HasPayload) || pid == NullPid) continue;
      for (const auto& [id, type] : ReadPmt(ReadUnitStart(packet))) {
        Codec& codec = codecs.try_emplace(id, Codec{type, 0}).first->second;
        codec.others = type == codec.type ? 0 : codec.others + 1;
        hasOtherCodec |= codec.others > MostStrays;
      }
      const auto known = last.try_emplace(pid, counter).first;
      // A repeated packet differs by 0 and the next one by 1, also from 15 to 0. From 3 to 6 gives
      // 3, a gap.
      if (((counter - std::exchange(known->second, counter)) & CounterBits) <= 1) continue;
      isWhole = false;
      const bool isAnnounced = (packet[3] & HasFields) && packet[4] && (packet[5] & StartsAnew);
      if (!isAnnounced) breaks[pid].insert(position + at);
    }
    // Too few bytes are left to tell packets apart, and without this the loop would never end.
    if (!at) break;
    position += at;
  }
}

bool Continuity::TakeBreakBefore(uint32_t pid, uint64_t place) {
  std::set<uint64_t>& places = breaks[pid];
  const auto passed = places.upper_bound(place);
  const bool hasBreak = passed != places.begin();
  places.erase(places.begin(), passed);
  return hasBreak;
}

} // namespace orva::source
