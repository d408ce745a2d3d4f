// A record file's name ends in that of its container, and may have placeholders for the times of start and close.
#pragma once

#include "platform/program.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace orva {

enum class Container : uint32_t;

// Returns false for a name without a known extension.
bool FindContainer(std::string_view name, Container* container);

// Returns the name under which the muxed bytes go to a media callback and to no file, or null where that can't be done.
const char* StreamOnlyName(const std::string& fileName);

// "$Y$M$D$h$m$s$i" is expanded when a file is created, "%Y%M%D%h%m%s%i" when it is closed. What is in front of `from`
// stays.
std::string ExpandTime(std::string_view name, char mark, const platform::LocalTime& time, size_t from = 0);
// Returns where the times of a path may begin: behind the folders that exist as they are written, such as "Ke$ha" or
// "100%ige". Relative paths count from `directory`. Only folders with such signs are looked for on the disk.
size_t FindTimes(const std::string& path, const std::string& directory = "");

// Makes "rec.old.mp4" of "rec.mp4" and "old". The end of "rec" goes where the name would be too long for a file.
std::string LabelledName(const std::string& name, const std::string& label);
// Makes "rec.2.mp4" of "rec.mp4" and 2, as the segments of a recording are called.
std::string NumberedName(const std::string& name, uint32_t number);

} // namespace orva
