// The times of a damaged file jump: where recordings were joined, where a clock started over, behind a block of the
// disk that lies in the place of another, or at a single damaged stamp. ContinuousTimes lets every track go on from
// before. It does so with one shift for all of them, and with an earlier one as soon as that is good again, so that
// they stay in sync.
#pragma once

#include "engine/repair/packets_ahead.h"

#include <algorithm>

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
    // The DTS are guesses of libavformat, which may go back at the start, by several frames.
    bool hasGuessedTimes = false;
  };

  // `shift` is added to all times up to the first jump.
  ContinuousTimes(PacketsAhead& packets, const std::vector<Track>& tracks, int64_t shift);

  // Gives the next packet its time, and returns whether the track has jumped there. Up to `longestPause` it has not.
  bool Place(source::SourcePacket& packet, int64_t longestPause);

  // Whether the last packet came later than its track goes on.
  bool IsBehindGap() const { return isBehindGap; }
  int64_t End() const { return end; } // of all packets so far

 private:
  struct Lane : Track {
    int64_t shift = 0;
    int64_t last = source::NoTime, step = 0; // DTS of the last packet, and how long after the one before
    int64_t duration = 0;                    // of the last packet, or a guess
    int64_t next = 0, end = 0;               // when the next packet is due, and when the last frame is over
    std::deque<int64_t> pts = {};            // when the last frames are, where only that is known

    int64_t TimeOf(const source::SourcePacket& packet) const { return hasGuessedTimes ? packet.Pts() : DtsOf(packet); }
    int64_t PtsOf(const source::SourcePacket& packet) const;
    int64_t Lateness(const source::SourcePacket& packet, int64_t ofShift) const {
      return TimeOf(packet) + ofShift - next;
    }
    bool IsBehindAll(const source::SourcePacket& packet) const;
    int64_t LeastJump() const; // how early or late a packet may be without one
  };

  // No frame is shown before it is decoded, whatever a damaged header says.
  static int64_t DtsOf(const source::SourcePacket& packet) { return std::min(packet.Dts(), packet.Pts()); }
  bool ChooseShift(Lane& lane, const source::SourcePacket& packet, int64_t longestPause);
  bool BeginsStray(const Lane& lane, const source::SourcePacket& packet);
  int64_t ShiftBehindJump(const source::SourcePacket& packet, bool mayBeAlone);
  void UseFromNowOn(int64_t shift);
  void Pass(Lane& lane, const source::SourcePacket& packet, bool hasJumped);

  PacketsAhead& packets;
  std::vector<Lane> lanes;
  std::deque<int64_t> shifts;    // the last ones, the newest behind
  int64_t end = 0, lastJump = 0; // the latter: where a shift was chosen
  bool isBehindGap = false;
};

} // namespace orva::repair
