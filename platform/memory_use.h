#pragma once

#include <cstddef>

namespace orva::platform {

size_t ResidentBytes();  // the process's memory that is in use now; 0 where the system doesn't tell
void ReturnFreeMemory(); // gives the system back what has been freed, which costs the other threads some time
// Does that on a thread of its own, once nobody has asked for two seconds: what is large is often closed in rows.
void ReturnFreeMemorySoon();

} // namespace orva::platform
