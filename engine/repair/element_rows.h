// AVI, FLV, Matroska, Ogg and ASF files are rows of elements, each of which states its size. Behind a place where that
// is wrong, libavformat looks for the next element, and doesn't tell.
#pragma once

#include "engine/file/file_bytes.h"

namespace orva::repair {

// Returns where such a row is broken and where it goes on, in rising order; the end of the file, where media is cut
// off. The name is libavformat's.
std::vector<uint64_t> FindBreaks(const source::FileBytes& bytes, std::string_view formatName);

} // namespace orva::repair
