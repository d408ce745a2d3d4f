// A Timeline makes the times of a live source. A sender's timestamps start anywhere, differ between its programs, and
// jump when it is restarted. The new times begin at the steady clock's time and are continuous, with audio and video in
// sync.
#pragma once

#include "engine/source/decode_times.h"
#include "engine/source/stream_info.h"

#include <map>

namespace orva::source {

class Timeline {
 public:
  // A reception that follows another begins after that one's end, even if that lies ahead of the clock.
  explicit Timeline(int64_t previousEnd = 0) : end(previousEnd) {}
  int64_t End() const { return end; }

  // `now` is the arrival time. Without `hasDts` the packet's own are ignored and derived from the presentation
  // times, for video that has up to `reorderDepth` frames between decoding and showing one, each of `period`.
  // `hasLongRuns` and `isOneLine` are as the input says. The audio of a radio comes in one connection, so its times
  // don't jump because a sender was restarted.
  struct Timing {
    bool hasDts = true;
    int reorderDepth = 0;
    int64_t period = 0;
    bool hasLongRuns = false;
    bool isOneLine = false;
    bool isRadio = false;
  };
  void Place(SourcePacket& packet, int64_t now, const Timing& timing);

 private:
  struct Track {
    int64_t offset = 0; // from the sender's times to ours
    int64_t lastTime = NoTime, lastArrival = 0, lastDts = NoTime;
    int64_t lastStep = 0; // between the latest two DTS
    // The sender's time at the last arrival. After a stall, old packets come first, and packets that the sender has
    // dropped leave a gap of any length.
    int64_t newest = 0;
    LiveDecodeTimes decodeTimes;
  };
  int64_t FindOffset(const Track& track, int64_t time, int64_t now, const Timing& timing) const;

  int64_t end;                                    // no PTS so far is later
  std::map<int, Track> tracks;                    // by stream
  int64_t latestTime = NoTime, latestArrival = 0; // of any stream
};

} // namespace orva::source
