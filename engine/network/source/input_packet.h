// An InputPacket is a packet from a network input, with facts that only the input knows.
#pragma once

#include "engine/source/stream_info.h"

namespace orva::source {

// RTP gives each stream a clock of its own. This is what the sender has stated about it.
struct RtpOrigin {
  int64_t senderZero = NoTime; // the sender's time at 0
  bool countsFromCommonZero = false;
  int sender = 0; // a change means that another sender has taken over the stream, with another start of its times
  int64_t senderAge = 0; // how long, at least, it had been sending when it stated its zero
};

enum class Arrival { InTime, Late, AfterLoss }; // Late: it can't be shown in time

struct InputPacket : SourcePacket {
  bool hasDts = true;                // false: only its PTS counts
  std::optional<RtpOrigin> rtp = {}; // set if its time is from such a clock
  int session = 0;                   // a change means that another session has begun, with other clocks
  bool isOnOneLine = false;          // the input has joined the times of all streams itself, and a gap is a loss
  Arrival arrival = Arrival::InTime; // these two are of inputs that deliver as fast as they are read
  std::optional<int64_t> ahead = {}; // how much of a live stream is buffered behind it, in ticks
};

} // namespace orva::source
