// RtpTimes keeps the streams of an RTP session even and together.
//
// Each stream counts by its own RTP clock, which is even. What belongs together is told by the server's reply to PLAY
// and by sender reports. The reply is known from the first packet on. Reports follow clocks that drift, but the first
// ones of a sender that has only just started may be off by its latency, until the next come after some seconds. So
// they count once they have agreed with each other for a while, or when the sender has been running for as long. Then
// video moves there bit by bit, since audio can't. Arrival only tells what nobody else does, because a busy machine
// delays it.
//
// A single time that is far from the others is a slip of the sender's. Only the next one shows whether it is, so the
// first always gets the time that was due.
#pragma once

#include "companions/engine/source/stream_info.h"

#include <map>
#include <optional>

namespace orva::source {

class RtpTimes {
 public:
  struct Packet {
    int stream = 0;
    StreamKind kind = StreamKind::Video;
    int64_t time = 0, arrival = 0;
    int64_t senderZero = NoTime; // see NetworkInput
    bool countsFromCommonZero = false;
    int sender = 0;        // another number: another sender has taken over the stream, and counts from elsewhere
    int64_t senderAge = 0; // how long it had been sending when it told its zero
  };
  // Returns the time on a timeline that all streams share.
  int64_t Correct(const Packet& packet);

 private:
  struct Track {
    bool isVideo = false;
    int sender = 0;
    int64_t shift = 0;               // from the stream's times to ours
    int64_t newest = 0, arrival = 0; // the former is a time of the stream
    int64_t senderZero = NoTime, agreedSince = 0;
    bool hasJumped = false;              // of the former: the reports have contradicted each other
    int64_t step = 0;                    // from one time to the next
    int64_t reached = 0;                 // the sender's clock at the last arrival, whatever was held up
    std::optional<int64_t> strange = {}; // the last time, if it was far from the others
  };
  int64_t FirstShift(const Packet& packet) const;
  static int64_t WithoutSlip(Track& track, const Packet& packet);
  static void NoteReport(Track& track, const Packet& packet);
  void Steer(Track& track, const Packet& packet) const;

  std::map<int, Track> tracks; // by stream
};

} // namespace orva::source
