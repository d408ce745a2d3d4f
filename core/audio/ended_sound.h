// An encoder holds its last packets until more sound comes. An EndedSound notices that the sound has ended while the
// video goes on, so that they can be brought out in time for their file. It is thread-safe.
#pragma once

#include "core/stamp.h"

#include <algorithm>
#include <atomic>
#include <chrono>

namespace orva {

class EndedSound {
 public:
  // Sound may come so much later than the video of its time, or much of it at once.
  explicit EndedSound(std::chrono::milliseconds patience) : patience(patience) {}

  void NoteSound(const Stamp& stamp, int64_t duration) {
    if (!stamp.IsForOutput()) return;
    end = std::max<uint64_t>(end, stamp.time + uint64_t(duration));
    section = stamp.section;
    arrival = std::chrono::steady_clock::now();
    mayBeHeld = true;
  }

  bool HasEndedBefore(const Stamp& frame) { // true once for each end
    constexpr int64_t Lead = TicksPerSecond / 2;
    return mayBeHeld && frame.section == section && int64_t(frame.time - end) >= Lead &&
           std::chrono::steady_clock::now() - arrival.load() >= patience && mayBeHeld.exchange(false);
  }

 private:
  const std::chrono::milliseconds patience;
  std::atomic<uint64_t> end = 0;
  std::atomic<uint32_t> section = 0;
  std::atomic<std::chrono::steady_clock::time_point> arrival = {};
  std::atomic<bool> mayBeHeld = false;
};

} // namespace orva
