// Diagnosis and repair of whole files. Both work on the calling thread, and take no key.
#pragma once

#include <cstdint>
#include <string>

namespace orva {

// Numbered as in the public API.
enum class Diagnosis : uint32_t { Intact, Unreadable, Unfinished, Damaged };

// Reads the whole container, and decodes nothing.
Diagnosis LUMSDK_FILE_DIAGNOSIS(const std::string& name);

// Writes all that can be saved into the container that the output's name chooses. 0, with a log line, leaves no output.
bool LUMSDK_FILE_REPAIR(const std::string& source, const std::string& output);

} // namespace orva
