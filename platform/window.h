#pragma once

#include <cstdint>

namespace orva::platform {

using WindowHandle = uintptr_t;

// Looks on the display that DISPLAY names. A window that GTK has only just made counts, too.
bool IsWindow(WindowHandle window);

} // namespace orva::platform
