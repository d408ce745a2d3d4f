// Where recordings were joined, or a clock was set, all times jump. The tracks then go on together from where they
// were.
#pragma once

#include "engine/containers/track.h"

namespace orva::repair {

class ContinuousTimes {
 public:
  // Places a packet of video or audio behind those before it. Returns whether the times have jumped there.
  bool Place(containers::TrackPacket& packet);
  void Follow(containers::TrackPacket& packet) const { packet.Shift(shift); } // of another kind

 private:
  struct Lane {
    int64_t last = 0; // DTS
    bool hasBegun = false;
  };

  std::array<Lane, containers::TrackSlots> lanes;
  int64_t shift = 0, previousShift = 0;
  int64_t end = 0; // of all packets so far
};

} // namespace orva::repair
