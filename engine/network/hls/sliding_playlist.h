// This is a live playlist, "<stem>.m3u8", over the last few segments, "<stem>-<number>.ts". It is replaced in one step,
// so a player never reads half of it. With a password the segments are encrypted, by a new key for each run.
#pragma once

#include "engine/containers/segment_cipher.h"
#include "platform/file_lock.h"

#include <cstdint>
#include <deque>
#include <filesystem>
#include <map>
#include <optional>
#include <string_view>

namespace orva::network {

class SlidingPlaylist {
 public:
  SlidingPlaylist(std::filesystem::path directory, std::string stem, size_t length, int64_t segmentMs);

  // Goes on with the playlist of a run that has just ended, so that its viewers miss nothing. Of an older run it
  // removes the segments and only keeps the numbers, so that no cache serves an old one.
  bool Begin(const std::string& password);
  std::filesystem::path NextSegment() const { return SegmentPath(nextNumber); }
  // Returns what encrypts the next segment from its start, or null.
  containers::SegmentCipher* BeginCipher();
  bool List(int64_t milliseconds); // the next segment, now that it is complete
  void MarkGap() { hasGap = true; }
  bool Finish();

 private:
  struct Segment {
    uint64_t number = 0;
    int64_t milliseconds = 0; // 0: it was listed in an earlier run only
    bool followsGap = false;
    uint64_t gapsBefore = 0;
    std::string keyFile = {}; // empty: none, or that of a later segment of an earlier run
  };

  std::filesystem::path SegmentPath(uint64_t number) const;
  bool TakeOver();
  void ReadOldList(std::string_view text);
  void FindOldSegments();
  bool MakeKey(const std::string& password);
  void RemoveOldest();
  bool Write(bool hasEnded) const;

  const std::filesystem::path directory;
  const std::string stem;
  platform::NameLock lock; // against other servers and recordings
  const size_t length;
  int64_t targetSeconds;
  std::deque<Segment> segments;                 // on the disk; the last `length` are listed
  std::map<uint64_t, std::string> unlistedKeys; // of an earlier run's segments, by number
  uint64_t nextNumber = 0, gaps = 0;
  bool hasGap = false;
  std::string keyFile;
  std::optional<containers::SegmentCipher> cipher;
};

} // namespace orva::network
