#include "platform/display_watch.h"

#include <cstdlib>

#include <xcb/xcb.h>

namespace orva::platform {

std::mutex& DisplayConnectLock() {
  static std::mutex lock;
  return lock;
}

xcb_connection_t* ConnectToDisplay(const char* display) {
  std::lock_guard guard(DisplayConnectLock());
  return xcb_connect(display, nullptr);
}

DisplayWatch::~DisplayWatch() { xcb_disconnect(connection); }

bool DisplayWatch::Responds() {
  std::lock_guard guard(lock);
  if (connection) {
    while (xcb_generic_event_t* event = xcb_poll_for_event(connection)) std::free(event); // reading finds the end
    if (!xcb_connection_has_error(connection)) return true;
    xcb_disconnect(connection);
  }
  connection = ConnectToDisplay(display.c_str());
  return !xcb_connection_has_error(connection);
}

} // namespace orva::platform
