#pragma once

#include <cstddef>

namespace orva::platform {

size_t ResidentBytes();  // the process's memory that is in use now; 0 where the system doesn't tell
void ReturnFreeMemory(); // gives the system back what has been freed, which costs the other threads some time
// Does that some seconds later on a thread of its own, once for all who have asked by then.
void ReturnFreeMemorySoon();

} // namespace orva::platform
