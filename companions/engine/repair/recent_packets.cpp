/*
 * Finds packets that repeat earlier ones by comparing marks, each made of a time and a hash. Take
 * collects the marks, and ComesAgain looks up the packets ahead in them.
 */
#include "companions/engine/repair/recent_packets.h"

#include "companions/bytes.h"

#include <algorithm>
#include <functional>

namespace orva::repair {

using source::SourcePacket;

RecentPackets::Mark RecentPackets::MarkOf(const SourcePacket& packet) {
  return {packet.PresentationTime(), std::hash<std::string_view>()(AsText(packet.Data()))};
}

bool RecentPackets::Have(const SourcePacket& packet) const { return std::ranges::count(marks, MarkOf(packet)) > 0; }

bool RecentPackets::Take(const SourcePacket& packet, bool isNearDamage) {
  constexpr size_t MostMarks = 4096;
  const Mark mark = MarkOf(packet);
  if (isNearDamage) {
    // Where the first packet comes again, two recordings were joined that only begin alike.
    if (hasFirst && !marks.empty() && marks[0] == mark) marks.clear();
    if (std::ranges::count(marks, mark)) return true;
  }
  marks.push_back(mark);
  // Once the oldest mark is gone, marks[0] isn't the first packet any more, and meeting it again
  // must not clear the others.
  if (marks.size() > MostMarks) marks.pop_front(), hasFirst = false;
  return false;
}

bool RecentPackets::ComesAgain(const SourcePacket& packet, PacketsAhead& packets) const {
  constexpr size_t MostAhead = 1000; // packets of all tracks
  bool isInPiece = false;
  for (size_t place = 0; place < MostAhead; ++place) {
    const SourcePacket* const next = packets.Ahead(place);
    if (!next) break;
    if (next->Stream() != packet.Stream()) continue;
    const bool isRepeated = Have(*next);
    // With 2 and 3 known and 4 cut, the packets ahead may be 2, 3 and 4. The first two are the
    // piece; the whole 4 has another hash, but the time of the cut one, so this returns true.
    if (isInPiece && !isRepeated) return next->PresentationTime() == packet.PresentationTime();
    isInPiece |= isRepeated;
  }
  return false;
}

} // namespace orva::repair
