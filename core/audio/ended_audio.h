// An encoder holds its last packets until more audio comes, and a LateAudio a short sound behind a gap. An EndedAudio
// notices that the audio has ended while the video goes on, so that they can be brought out in time for their file. By
// then an Interleaver has gone on without them: in FLV and TS, two packets lie up to two seconds behind their place. To
// bring them out sooner would part the sound of hosts that feed it in bursts. It is thread-safe.
#pragma once

#include "core/runtime/clock.h"
#include "core/stamp.h"

#include <algorithm>
#include <atomic>

namespace orva {

class EndedAudio {
 public:
  void NoteAudio(const Stamp& stamp, int64_t duration) {
    if (!stamp.IsForOutput()) return;
    end = std::max<uint64_t>(end, stamp.time + uint64_t(duration));
    arrival = int64_t(ORVA_QUERY_SYSTEM_TIME());
    if (!begin) begin = stamp.time, firstArrival = int64_t(arrival);
    mayBeHeld = true;
    goesOnSince = 0;
  }

  // Returns true once for each end. Audio may come up to two seconds later than the video of its time, and so may what
  // a host feeds in bursts. A Segmenter waits a little longer.
  bool TakeEndBefore(const Stamp& frame) {
    constexpr int64_t LongestDelay = 2 * TicksPerSecond;
    int64_t since = goesOnSince;
    if (!since) goesOnSince = since = int64_t(ORVA_QUERY_SYSTEM_TIME()); // until now, all of the host may have stalled
    return int64_t(frame.time - end) >= LongestDelay && TakeEnd(LongestDelay, since);
  }
  // The same, for those who can't wait longer for more.
  bool TakeEnd(int64_t longestDelay) { return TakeEnd(longestDelay, arrival); }

 private:
  bool TakeEnd(int64_t longestDelay, int64_t since) {
    const int64_t passed = int64_t(ORVA_QUERY_SYSTEM_TIME()) - since;
    return AsPlayed(passed, int64_t(end - begin), arrival - firstArrival) >= longestDelay && mayBeHeld.exchange(false);
  }

  std::atomic<uint64_t> begin = 0, end = 0;
  std::atomic<int64_t> firstArrival = 0, arrival = 0; // on the media clock
  std::atomic<int64_t> goesOnSince = 0;               // the video, behind the latest audio
  std::atomic<bool> mayBeHeld = false;
};

} // namespace orva
