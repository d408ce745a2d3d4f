// The index of a fragmented MP4 file is spread over its fragments. This joins the parts into one.
#pragma once

#include "platform/input_file.h"

#include <string>
#include <string_view>

namespace orva::mp4 {

// Returns a "moov" that lists all samples of all tracks, where they lie in the file, and nothing for a file that is
// encrypted or broken. `index` is the file's own one. Where the file is cut off, what it lacks is left out.
std::string JoinFragments(const platform::InputFile& file, std::string_view index);

} // namespace orva::mp4
