// Writes the playlist of an HLS recording, and names its segments. The list is only appended to, a line at a time, so
// it is valid at every moment and costs the same after a week as after a minute.
#pragma once

#include "engine/api/media_types.h"
#include "platform/output_file.h"

#include <filesystem>

namespace orva::containers {

// A SegmentLocation says where the segments go and what they are called: "<directory>/<stem>_<number>.ts".
struct SegmentLocation {
  // An empty `directory` is the playlist's own, a relative one lies below it. An empty `stem` is the playlist's.
  SegmentLocation(const std::string& playlist, const std::string& directory, const std::string& stem);

  std::filesystem::path directory;
  std::string stem;
  std::string listedDirectory; // as seen from the playlist
};

class Playlist {
 public:
  // `keyFile` lies beside the playlist; without one the segments are not encrypted.
  Playlist(platform::OutputFile file, SegmentLocation location, const std::string& keyFile = "");

  bool Begin();
  platform::OutputFile OpenSegment(); // under a free number; not open when that fails
  uint64_t ListedSegments() const { return listed; }
  bool ListSegment(int64_t duration); // the one opened last, now that it is complete
  void RemoveSegment();               // instead
  void MarkGap() { hasGap = true; }   // something is missing before the next segment that is listed
  bool Flush();                       // what a failed call could not write is kept for the next call
  void End();                         // without a flush
  bool HasContent() const { return size; }
  platform::OutputFile& File() { return file; }

 private:
  bool WriteHead();
  std::string NameOf(uint64_t number) const;
  bool IsTaken(uint64_t number) const;
  uint64_t FreeNumberBehind(uint64_t taken) const;

  platform::OutputFile file;
  const SegmentLocation location;
  const platform::HeldDirectory directory; // of the segments
  std::string segmentName, unwritten;
  bool isHeadWritten = false, hasGap = false;
  uint64_t nextNumber = 0, listed = 0, size = 0;
  int64_t longestSeconds =
      3; // players expect it not to change: the usual segments, of a little over 2 s, stay below it
};

} // namespace orva::containers
