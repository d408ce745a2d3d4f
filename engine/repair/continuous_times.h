// Where recordings were joined, or a clock was set, all times jump. The tracks then go on together from where they
// were.
#pragma once

#include "engine/repair/stored_packets.h"

namespace orva::repair {

class ContinuousTimes {
 public:
  void Place(StoredPackets::Packet& packet);                                // of video or audio, behind those before it
  void Follow(StoredPackets::Packet& packet) const { packet.Shift(shift); } // of another kind

 private:
  struct Lane {
    bool hasBegun = false;
    int64_t last = 0, end = 0;          // of the last packet: its DTS, and that of the next
    int64_t stepStart = 0, stepEnd = 0; // of the last step ahead: the DTS before and behind it
  };

  std::array<Lane, containers::TrackSlots> lanes;
  int64_t shift = 0, previousShift = 0;
};

} // namespace orva::repair
