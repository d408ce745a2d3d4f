// Few FLV files have an index, and libavformat reads all of the others up to the place that it looks for. But each tag
// has a time, and can be found from anywhere in the file.
#pragma once

#include "engine/file/file_bytes.h"

#include <optional>

namespace orva::source {

struct FlvPlace {
  uint64_t position = 0;
  int64_t time = 0; // ticks
};

// Returns false where the times start over, as in recordings that were joined, and where tags are damaged.
bool HasRisingFlvTags(const FileBytes& bytes);
FlvPlace FindFlvTagBefore(const FileBytes& bytes, int64_t time); // for audio or video, and shortly before the time

} // namespace orva::source
