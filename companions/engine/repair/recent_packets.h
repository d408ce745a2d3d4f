// Careless copying may leave a piece of a file in it twice.
#pragma once

#include "companions/engine/repair/packets_ahead.h"

namespace orva::repair {

// This knows the last packets of a track, and so which of them come again.
class RecentPackets {
 public:
  // Take is called for each packet. It returns whether the packet has been there already, which only counts near
  // damage.
  bool Take(const source::SourcePacket& packet, bool isNearDamage);
  // The last packet before the second piece is cut, and comes whole behind it. Returns whether that is so.
  bool ComesAgain(const source::SourcePacket& packet, PacketsAhead& packets) const;

 private:
  // A time and a hash of the data: without its time, a packet of a still picture is like others.
  using Mark = std::pair<int64_t, size_t>;

  static Mark MarkOf(const source::SourcePacket& packet);
  bool Have(const source::SourcePacket& packet) const;

  std::deque<Mark> marks;
  bool hasFirst = true; // in the marks
};

} // namespace orva::repair
