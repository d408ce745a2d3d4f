// Fast start: an MP4 file with its index in front of its media can be played while it downloads.
#pragma once

#include <functional>
#include <string>

namespace orva::mp4 {

enum class IndexPlace { Behind, InFront, InFragments };
IndexPlace QvMP4FindIndex(const std::string& source); // Behind also for what is no MP4 file

// Writes a copy with the index moved, and reports its progress from 0 to 1. After a failure it returns false, has
// logged the reason, and leaves no output.
bool QvMP4MoveBox(const std::string& source, const std::string& output, const std::function<void(double)>& report);

} // namespace orva::mp4
