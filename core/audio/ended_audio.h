// An encoder holds its last packets until more audio comes. An EndedAudio notices that the audio has ended while the
// video goes on, so that they can be brought out in time for their file. It is thread-safe.
#pragma once

#include "core/runtime/clock.h"
#include "core/stamp.h"

#include <algorithm>
#include <atomic>

namespace orva {

class EndedAudio {
 public:
  // Audio may come so much later than the video of its time, or much of it at once.
  explicit EndedAudio(int64_t patience) : patience(patience) {}

  void NoteAudio(const Stamp& stamp, int64_t duration) {
    if (!stamp.IsForOutput()) return;
    constexpr int64_t Jitter = TicksPerSecond / 20;
    if (end && int64_t(stamp.time - end) > Jitter) heard = 0;
    heard += duration;
    end = std::max<uint64_t>(end, stamp.time + uint64_t(duration));
    section = stamp.section;
    arrival = int64_t(ORVA_QUERY_SYSTEM_TIME());
    mayBeHeld = true;
  }

  bool HasEndedBefore(const Stamp& frame) { // true once for each end
    constexpr int64_t Lead = TicksPerSecond / 2;
    if (!mayBeHeld || frame.section != section || int64_t(frame.time - end) < Lead) return false;
    // So little audio behind a gap still waits in a LateAudio, all of it, and its file may end soon.
    const bool isShort = heard < Lead;
    return int64_t(ORVA_QUERY_SYSTEM_TIME()) - arrival >= (isShort ? Lead : patience) && mayBeHeld.exchange(false);
  }

 private:
  const int64_t patience;
  std::atomic<uint64_t> end = 0;
  std::atomic<int64_t> heard = 0; // since the latest gap
  std::atomic<uint32_t> section = 0;
  std::atomic<int64_t> arrival = 0; // on the media clock
  std::atomic<bool> mayBeHeld = false;
};

} // namespace orva
