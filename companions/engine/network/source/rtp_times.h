// RtpTimes keeps the streams of an RTP session even and together.
//
// libav counts a stream's times from its first packet, and from the first sender report on by the sender's clock. So
// they jump when a report arrives, by as much as the first packets of two streams lie apart. The first report of a
// sender that has only just started may also be off by its own latency, until the next one. Neither is a gap in the
// media: the times go on evenly, and where the streams then differ from what the reports say, video moves there bit by
// bit, since audio can't.
#pragma once

#include "companions/engine/source/stream_info.h"

#include <map>

namespace orva::source {

class RtpTimes {
 public:
  struct Packet {
    int stream = 0;
    StreamKind kind = StreamKind::Video;
    bool isReported = false; // a sender report has told this time
    int reorderDepth = 0;
    int64_t period = 0; // roughly, from one packet to the next
    int64_t time = 0, arrival = 0;
  };
  // Returns the time on a timeline that all streams share.
  int64_t Correct(const Packet& packet);

 private:
  struct Track {
    bool isVideo = false, isReported = false;
    int64_t shift = 0; // from libav's times to ours
    int64_t newest = NoTime, arrival = 0, usualStep = 0;
    int64_t mostLead = 0; // that a time has had over its arrival
  };
  int64_t FirstShift(const Packet& packet) const;
  void Steer(Track& track, int64_t elapsed, int64_t now) const;
  static bool HasMoved(const Track& track, const Packet& packet, int64_t step);

  std::map<int, Track> tracks; // by stream
  int64_t lastMove = 0;
};

} // namespace orva::source
