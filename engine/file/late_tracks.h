// A track may begin long after the file does, as when a microphone is switched on. The start of a transport stream then
// doesn't list it, or doesn't tell its format. Both are found further back.
#pragma once

#include "engine/file/file_input.h"

namespace orva::source {

// Returns patches by which the first tables of a transport stream also list the streams that join it later.
std::vector<Patch> ListLateTracks(const FileBytes& bytes);

// Gives the demuxer of a transport stream, after its analysis, the formats of those tracks that it only lists.
void DescribeLateTracks(const std::shared_ptr<FileBytes>& bytes, Demuxer& demuxer);

} // namespace orva::source
