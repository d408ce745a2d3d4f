// An InputPacket is a packet from a network input, with facts that only the input knows.
#pragma once

#include "engine/source/stream_info.h"

namespace orva::source {

enum class Arrival { InTime, Late, AfterLoss }; // Late: it can't be shown in time

struct InputPacket : SourcePacket {
  bool hasDts = true;                // false: only its PTS counts
  int session = 0;                   // a change means that another session has begun
  bool isOnOneLine = false;          // the input has joined the times of all streams itself, and a gap is a loss
  Arrival arrival = Arrival::InTime; // these two are of inputs that deliver as fast as they are read
  std::optional<int64_t> ahead = {}; // how much of a live stream is buffered behind it, in ticks
};

} // namespace orva::source
