// Finds out which packets of a file are damaged: those that a decoder refuses, or whose picture it marks.
#pragma once

#include "engine/repair/stored_packets.h"
#include "engine/source/frame_pace.h"

namespace orva::repair {

struct Damage {
  bool isThere = false;               // something is missing or wrong behind the first key frame
  std::vector<uint64_t> packets = {}; // the numbers of those that are damaged, in rising order
  std::vector<uint64_t> gaps = {};    // see StoredPackets
  struct Video {
    uint64_t keyFrames = 0;
    source::FramePace pace = {};
  };
  std::array<Video, containers::StreamsOfAKind> videos = {};
};

Damage FindDamage(StoredPackets& file); // reads it to its end

} // namespace orva::repair
