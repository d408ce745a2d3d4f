// An InputPacket is a packet as an input has read it, with what only the input knows about it.
#pragma once

#include "engine/source/stream_info.h"

namespace orva::source {

// RTP gives each stream a clock of its own. This is what the sender has told about one.
struct RtpOrigin {
  int64_t senderZero = NoTime; // the sender's time at 0
  bool countsFromCommonZero = false;
  int sender = 0;        // another number: another sender has taken over the stream, and counts from elsewhere
  int64_t senderAge = 0; // how long it had been sending when it told its zero, at least
};

enum class Arrival { InTime, Late, AfterLoss }; // Late: it can't be shown in time

struct InputPacket : SourcePacket {
  bool hasDts = true;                // false: only its PTS counts
  std::optional<RtpOrigin> rtp = {}; // where its time is by such a clock
  int session = 0;                   // another number: another one has begun, with other clocks
  bool isOnOneLine = false;          // the input has joined the times of all streams itself, and a gap is a loss
  Arrival arrival = Arrival::InTime; // these two are of inputs that deliver as fast as they are read
  std::optional<int64_t> ahead = {}; // so many ticks of a live stream wait behind it
};

} // namespace orva::source
