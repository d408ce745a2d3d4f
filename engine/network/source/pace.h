// Says when packets are due, for inputs that deliver them as fast as they are read.
#pragma once

#include "engine/network/source/input_packet.h"

namespace orva::source {

class Pace {
 public:
  int64_t Schedule(const InputPacket& packet, int64_t now); // returns when it is due; call it for each in turn

 private:
  // The clock of a live sender drifts from ours. The buffer would grow each day, or run out.
  void KeepDistance(int64_t ahead, int64_t now);

  std::optional<int64_t> offset; // from DTS to the clock
  // These are about the buffer, which has the least just before a new segment comes.
  std::optional<int64_t> windowStart, usual;
  int64_t least = INT64_MAX, correction = 0, correctedUntil = 0;
  int windows = 0;
};

} // namespace orva::source
