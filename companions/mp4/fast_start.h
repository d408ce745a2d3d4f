// Fast start: an MP4 file with its index in front of its media can be played while it downloads.
#pragma once

#include <functional>
#include <string>

namespace orva::mp4 {

// Returns whether the whole index is in front already, which that of a fragmented file never is.
bool QvMP4IsBoxMoved(const std::string& source);

// Writes a copy with the index in front, and reports its progress from 0 to 1. Of fragments it makes a plain file.
// After a failure it returns false, has logged the reason, and leaves no output.
bool QvMP4MoveBox(const std::string& source, const std::string& output, const std::function<void(double)>& report);

} // namespace orva::mp4
