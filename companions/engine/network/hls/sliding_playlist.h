// This is a live playlist, "<stem>.m3u8", over the last few segments, "<stem>-<number>.ts". It is replaced in one step,
// so a player never reads half of it.
#pragma once

#include <cstdint>
#include <deque>
#include <filesystem>

namespace orva::network {

class SlidingPlaylist {
 public:
  SlidingPlaylist(std::filesystem::path directory, std::string stem, size_t length, int64_t segmentMs);

  // Removes what an earlier run has left, and goes on with its numbers, so that no cache serves an old segment.
  bool Begin();
  std::filesystem::path NextSegment() const { return SegmentPath(nextNumber); }
  bool List(int64_t milliseconds); // the next segment, now that it is complete
  void MarkGap() { hasGap = true; }
  bool Finish();

 private:
  struct Segment {
    uint64_t number;
    int64_t milliseconds;
    bool followsGap;
    uint64_t gapsBefore;
  };

  std::filesystem::path SegmentPath(uint64_t number) const;
  void RemoveOldest();
  bool Write(bool hasEnded) const;

  const std::filesystem::path directory;
  const std::string stem;
  const size_t length;
  int64_t targetSeconds;
  std::deque<Segment> segments; // on the disk; the last `length` are listed
  uint64_t nextNumber = 0, gaps = 0;
  bool hasGap = false;
};

} // namespace orva::network
