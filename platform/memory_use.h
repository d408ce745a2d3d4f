#pragma once

#include <cstddef>

namespace orva::platform {

size_t ResidentBytes(); // the process's memory that is in use now; 0 where the system doesn't tell

} // namespace orva::platform
