#pragma once

#include <cstdint>

namespace orva::platform {

using WindowHandle = uint32_t; // the id of an X11 window

// Looks on the display that DISPLAY names. A window that GTK has only just made counts, too.
bool IsWindow(WindowHandle window);

} // namespace orva::platform
