// The times of a damaged file jump: where recordings were joined, where a clock began anew, or at a single damaged
// stamp. ContinuousTimes lets every track go on from before, and keeps the tracks in sync.
#pragma once

#include "companions/engine/repair/packets_ahead.h"

namespace orva::repair {

class ContinuousTimes {
 public:
  enum class Role {
    Ignored, // The track isn't returned.
    Follows, // Metadata may be rare, and says nothing about jumps.
    Leads
  };
  struct Track {
    Role role = Role::Ignored;
    // The decode times are guesses of libavformat, which may go back at the start, by several frames.
    bool hasGuessedTimes = false;
  };
  enum class Change { None, DamagedStamp, Jump };

  // `shift` is added to all times up to the first jump, and `longestPause` is the longest that is none.
  ContinuousTimes(PacketsAhead& packets, const std::vector<Track>& tracks, int64_t shift, int64_t longestPause);

  // These are called for each packet in turn, the latter unless it is left out. Place gives it its time.
  Change Place(source::SourcePacket& packet);
  void Keep(const source::SourcePacket& packet);

  // Whether the last packet came later than its track goes on.
  bool IsBehindGap() const { return isBehindGap; }
  int64_t End() const { return end; } // of all that was kept

 private:
  struct Lane : Track {
    int64_t shift = 0;
    int64_t lastKept = source::NoTime, end = 0;        // decode time, and when the last frame is over
    int64_t lastStored = source::NoTime, lastStep = 0; // decode time in the file
    std::deque<int64_t> shown = {};                    // when the last frames are, in the file
  };

  bool IsStampDamaged(const Lane& lane, const source::SourcePacket& packet);
  bool Jumps(const Lane& lane, const source::SourcePacket& packet) const;
  bool CloseJump(Lane& lane, const source::SourcePacket& packet);
  int64_t ShiftBehindJump(const source::SourcePacket& packet);

  PacketsAhead& packets;
  std::vector<Lane> lanes;
  const int64_t longestPause;
  int64_t newestShift, end = 0;
  bool isBehindGap = false;
};

} // namespace orva::repair
