// A recording that starts again under its name replaces the first file of the one before, and its numbered segments
// would look like parts of the new recording.
#pragma once

#include <string>

namespace orva {

// Gives the segments of `name`, such as "a.1.mp4" and "a.2.mp4", names like "a.old.1.mp4" that are not in use yet. One
// that is being written keeps its name.
void RenameOldSegments(const std::string& name);

} // namespace orva
