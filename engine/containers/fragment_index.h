// Players need no index for a fragmented MP4 or QuickTime file. But without one, browsers read all of a long file
// before they show anything, or take its first seconds for the whole. So room is kept between the header and the first
// fragment, and is filled at the end with the length of the file (`mehd`) and with the place and the times of each
// fragment (`sidx`). It is enough for three hours with sound; a longer file only states its length. Where the writer
// was killed, the room is padding.
#pragma once

#include "engine/api/media_types.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

struct AVIOContext;
struct AVStream;

namespace orva::containers {

class FragmentIndex {
 public:
  static constexpr size_t RoomBytes = 256 << 10;

  explicit FragmentIndex(AVIOContext& io) : io(io) {}

  void Note(const AVStream& stream, bool isKeyFrame, int64_t dts, int64_t pts, int64_t duration); // in its units
  // Call these around the write of a fragment. The first one comes together with the room.
  void BeginFragment();
  void EndFragment();
  uint64_t HeaderBytes() const { return ends.empty() ? 0 : ends[0]; } // with the room; 0: there is none yet

  // `header` reaches up to the first fragment, and the file to `fileEnd`: on a full disk, the last ones may be missing.
  // Returns the length of the header's start, without which the rest is still padding.
  size_t Fill(std::span<uint8_t> header, uint64_t fileEnd) const;

 private:
  struct Start { // of a fragment with a key frame
    int64_t dts, pts;
  };
  struct Part { // of a track, in a fragment
    std::optional<Start> start;
    int64_t end = 0;
  };
  struct Track {
    int unitsPerSecond = 1;
    std::vector<Part> parts;

    int64_t EndAfter(size_t fragments) const;
  };

  std::string References(const Track& track, size_t fragments, uint64_t distance) const;

  AVIOContext& io;
  std::vector<uint64_t> ends;  // of the header and of each fragment
  std::map<int, Track> tracks; // by their stream; players seek by the first
};

} // namespace orva::containers
