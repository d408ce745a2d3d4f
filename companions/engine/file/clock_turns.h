// The clock of a transport stream starts over after 26.5 hours. In a longer file the same reading comes several times,
// so its last one doesn't tell the duration, and libavformat's search for a time ends in the first turn. This reads the
// clock at some places of the file, and so knows the true time at each.
#pragma once

#include "companions/engine/file/file_bytes.h"

#include <vector>

namespace orva::source {

class ClockTurns {
 public:
  static constexpr int64_t Turn = (int64_t(1) << 33) * TicksPerSecond / 90'000;

  ClockTurns() = default; // of a file without any
  // `origin` is the container's time of the first packet, in ticks.
  ClockTurns(const FileBytes& bytes, int64_t origin);

  explicit operator bool() const { return places.size() > 1; }
  int64_t End() const { return places.back().time; }
  // Returns a place in the file where it is not yet `time`, but soon will be.
  uint64_t PositionBefore(const FileBytes& bytes, int64_t time) const;

 private:
  struct Place {
    uint64_t position;
    int64_t time; // it rises from place to place
  };
  static std::optional<int64_t> ReadClock(const FileBytes& bytes, uint64_t position);
  static bool StartsOverBetween(const FileBytes& bytes, Place before, Place after);

  std::vector<Place> places;
};

} // namespace orva::source
