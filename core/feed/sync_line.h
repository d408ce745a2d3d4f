// A SyncLine says what the stamps of several streams mean, each time when one arrives. The clock behind them may be
// set, or start over with a new clip or a restarted device. The first stream that shows it goes on after the time that
// has really passed. The others take the same shift when they follow, so that they stay in sync.
#pragma once

#include "core/feed/feed_settings.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace orva {

class SyncLine {
 public:
  static constexpr uint32_t Video = MaxTracks, Data = MaxTracks + 1, Streams = MaxTracks + 2; // after the tracks
  static constexpr int64_t Latest = 1'000'000'000'000'000'000; // sums of a few such times still fit
  // Behind a pause, late input lies at most so far before the end of what came earlier. Else its clock has stood still.
  static constexpr int64_t LongestOverlap = 2 * TicksPerSecond;

  // Of a film that is fed faster than it plays, the sound may begin so much later than the pictures that have come.
  static constexpr int64_t LatestBeginning = 20 * TicksPerSecond;

  struct Input {
    uint32_t stream, section;
    int64_t time;    // by its stamp, before any shift; without one, by its arrival
    int64_t arrival; // on the media clock, less the pauses
    bool isStamped, canBegin;
  };

  // `longestLeap`: of stamps while no time passes. A longer one shows that the clock was set.
  SyncLine(uint32_t leader, int64_t framePeriod, int64_t longestLeap)
      : leader(leader), framePeriod(framePeriod), longestLeap(longestLeap) {}

  int64_t Place(const Input& input); // returns its time on the line
  // Call this with what has got a place, there or otherwise.
  void Note(uint32_t stream, int64_t time, int64_t arrival, int64_t duration);

  bool Has(uint32_t stream) const { return streams[stream].hasBegun; }
  int64_t End() const;                          // of what the leader has brought
  int64_t Shift() const { return newestShift; } // of the stamps that come now
  // Its latest stamps are ahead of the time that has passed, and may be wrong.
  bool HasLeapt(uint32_t stream) const {
    const Stream& its = streams[stream];
    return !its.earlier.empty() && its.earlier.back().shift == its.now.shift;
  }
  int64_t Lead() const { return usualLead; } // of the input over its arrival

 private:
  // How far a stream has come.
  struct Reached {
    int64_t latest = 0, end = 0; // of its latest input, on the line
    int64_t arrival = 0;         // of that
    int64_t shift = 0;
    int64_t since = 0; // so much has come behind it

    int64_t Present(int64_t now) const { return std::max(end, latest + now - arrival); }
    int64_t Misses(int64_t place, int64_t now) const;
  };
  struct Stream {
    bool hasBegun = false;
    uint32_t section = 0;                      // of the latest input
    bool isStamped = false, hasStamps = false; // the latest input, and any
    Reached now;
    std::vector<Reached> earlier; // before each leap that may come from wrong stamps
    int64_t behind = 0;           // for so long it has been a little earlier than expected
  };

  void ReturnFromWrongStamps(Stream& its, const Input& input);
  int64_t ChooseShift(const Input& input, bool isFirst);
  int64_t LeastStepBack(uint32_t stream, bool canBegin) const; // that is no jitter, and no order of decoding
  void FollowLead(int64_t lead, int64_t arrival);
  void LogJump(int64_t span);

  const uint32_t leader;
  const int64_t framePeriod, longestLeap;
  Stream streams[Streams];
  std::optional<int64_t> start;
  int64_t newestShift = 0;
  int64_t usualLead = 0; // of all input; the old input that comes after a stall doesn't change it at once
  int64_t latestArrival = 0;
  int loggedJumps = 0;
};

} // namespace orva
