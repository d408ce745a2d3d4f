// RtpTimes keeps the streams of an RTP session even and together.
//
// Each stream counts by its own RTP clock, which is even. What belongs together is told by the server's reply to PLAY
// and by sender reports. The reply is known from the first packet on. Reports follow clocks that drift, but the first
// ones of a sender that has only just started may be off by its latency, until the next come after some seconds. So
// they count once they have agreed with each other for a while, or when the sender has been running for as long. Then
// video moves there bit by bit, since audio can't. Arrival only tells what nobody else does, because a busy machine
// delays it.
#pragma once

#include "engine/network/slip_guard.h"
#include "engine/network/source/input_packet.h"

#include <map>

namespace orva::source {

class RtpTimes {
 public:
  struct Packet {
    int stream = 0;
    StreamKind kind = StreamKind::Video;
    int64_t time = 0, arrival = 0;
    RtpOrigin origin;
  };
  // Returns the time on a timeline that all streams share.
  int64_t Correct(const Packet& packet);

 private:
  struct Track {
    bool isVideo = false;
    int sender = 0;
    int64_t shift = 0; // from the stream's times to ours
    int64_t arrival = 0;
    network::SlipGuard sent; // the stream's times
    int64_t senderZero = NoTime, agreedSince = 0;
    bool hasJumped = false; // of the former: the reports have contradicted each other
  };
  int64_t FirstShift(const Packet& packet) const;
  static void NoteReport(Track& track, const Packet& packet);
  void Steer(Track& track, const Packet& packet) const;

  std::map<int, Track> tracks; // by stream
};

} // namespace orva::source
