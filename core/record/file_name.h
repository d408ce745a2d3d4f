// Names of record files: the container by the end of the name, and the placeholders for the times of start and close.
#pragma once

#include "companions/engine/containers/extensions.h"
#include "platform/program.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace orva {

// False: the name has no known extension.
bool FindContainer(std::string_view name, Container* container);

// The name under which the muxed bytes go to a media callback and to no file; null for containers that can't do that.
const char* StreamOnlyName(const std::string& fileName);

// "$Y$M$D$h$m$s$i" is expanded when a file is created, "%Y%M%D%h%m%s%i" when it is closed.
std::string ExpandTime(std::string_view name, char mark, const platform::LocalTime& time);

// "rec.mp4", 2 -> "rec.2.mp4"
std::string NumberedName(const std::string& name, uint32_t number);

} // namespace orva
