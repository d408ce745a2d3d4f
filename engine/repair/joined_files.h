// Files that were joined end to end have the header of each of them. Some demuxers stop at the second one, others read
// on with the tracks of the first.
#pragma once

#include "engine/file/file_bytes.h"

namespace orva::repair {

// Returns whether another file begins in this one that can't be read as a part of it. The media that was read ends at
// `mediaEnd`.
bool HidesAnother(const std::shared_ptr<source::FileBytes>& bytes, uint64_t mediaEnd);

} // namespace orva::repair
