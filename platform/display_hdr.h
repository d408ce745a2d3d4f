// Switches the high dynamic range of the display that a window lies on. X11 has no such mode: no display supports it,
// so there is never a state to switch or to restore.
#pragma once

#include "platform/window.h"

namespace orva {

struct DisplayHdrStatus; // what the display was set to before HDR was switched on

inline void ORVA_GET_DISPLAY_HDR_OF_WINDOW(platform::WindowHandle, bool* isSupported, bool* isOn) {
  *isSupported = *isOn = false;
}
inline void ORVA_ENABLE_DISPLAY_HDR_OF_WINDOW_AND_STORE_STATUS(platform::WindowHandle, DisplayHdrStatus** saved) {
  *saved = nullptr;
}
inline void ORVA_RESTORE_DISPLAY_HDR_STATUS(DisplayHdrStatus*) {}

} // namespace orva
