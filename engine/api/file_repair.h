// These calls diagnose and repair whole files. Both work on the calling thread, and take no key.
#pragma once

#include <cstdint>
#include <string>

namespace orva {

// The values are those of the public API.
enum class Diagnosis : uint32_t { Intact, Unreadable, Unfinished, Damaged };

// Reads and decodes the whole file.
Diagnosis LUMSDK_FILE_DIAGNOSIS(const std::string& name);

// Writes all that can be saved into the container that the output's name chooses. A failure writes a log line and
// leaves no output.
bool LUMSDK_FILE_REPAIR(const std::string& source, const std::string& output);

} // namespace orva
