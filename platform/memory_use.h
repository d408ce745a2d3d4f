#pragma once

namespace orva::platform {

// Gives the system back what has been freed, some seconds later and once for all who have asked by then. It has a
// thread of its own, and costs the others some time.
void ReturnFreeMemorySoon();

} // namespace orva::platform
