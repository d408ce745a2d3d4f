// Reads a file whose name comes from outside.
#pragma once

#include <cstddef>
#include <string>

namespace orva::platform {

enum class FileRead { Done, Unreadable, TooLong };

// Only a regular file is read: a pipe or a device, which may block or never end, is Unreadable.
FileRead ReadWholeFile(const std::string& path, size_t maxBytes, std::string* contents);

} // namespace orva::platform
