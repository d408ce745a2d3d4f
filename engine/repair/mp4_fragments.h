// A single damaged fragment of an MP4 file keeps libavformat from opening it.
#pragma once

#include "companions/mp4/boxes.h"
#include "engine/bitstream.h"

#include <vector>

namespace orva::repair {

class Mp4Fragments {
 public:
  // `index` is the content of the "moov" box.
  explicit Mp4Fragments(Bytes index);

  // Returns whether a fragment, the content of a "moof" box, is of tracks that the index has, and its boxes are as long
  // as what they should hold. `mostBytes` follow it in the file.
  bool IsIntact(Bytes fragment, uint64_t mostBytes) const { return AreIntact(fragment, "mfhd", mostBytes); }

 private:
  bool AreIntact(Bytes boxes, std::string_view first, uint64_t mostBytes) const;
  bool IsIntact(std::string_view type, Bytes content, uint64_t mostBytes) const;

  std::vector<uint64_t> tracks; // their numbers, sorted
};

} // namespace orva::repair
