// An MP4 or QuickTime file is a chain of boxes. Where that is broken, a demuxer would give up all that lies behind,
// most often the index.
#pragma once

#include "companions/mp4/boxes.h"
#include "engine/file/file_bytes.h"

namespace orva::repair {

struct Mp4Boxes {
  std::optional<mp4::Box> index, media; // the first of each
  bool isWhole = true;
  // These lead from each broken link to the next index, which has a well-known name, and past the broken index of a
  // fragment.
  std::vector<source::Patch> patches = {};
};
Mp4Boxes FindMp4Boxes(const source::FileBytes& bytes);

} // namespace orva::repair
