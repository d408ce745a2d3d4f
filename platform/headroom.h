// Containers and service managers limit how many threads and open files a process may have. Some libraries end the
// process when they meet that limit. So ask before you use one.
#pragma once

#include <cstddef>

namespace orva::platform {

// Returns whether the process can have so many more threads and descriptors now. It takes them for a moment, at some 20
// microseconds for a thread.
bool HasRoomFor(size_t threads, size_t descriptors);
// Throws std::system_error, as std::thread does, when there is none.
void RequireRoomFor(size_t threads, size_t descriptors);

} // namespace orva::platform
