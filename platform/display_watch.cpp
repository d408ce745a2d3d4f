/*
 * Keeps one connection per watch and learns of a new screen size from events of the root window.
 * Size reads the pending events, connects anew if the connection has ended, and answers from the
 * stored size, all under one lock.
 */
#include "platform/display_watch.h"

#include "platform/xcb_reply.h"

namespace orva::platform {

std::mutex& DisplayConnectLock() {
  static std::mutex lock;
  return lock;
}

xcb_connection_t* ConnectToDisplay(const char* display, int* screen) {
  std::lock_guard guard(DisplayConnectLock());
  return xcb_connect(display, screen);
}

const xcb_screen_t* FindScreen(xcb_connection_t* connection, int number) {
  if (xcb_connection_has_error(connection)) return nullptr;
  // A number that is too high yields the last screen.
  xcb_screen_iterator_t screen = xcb_setup_roots_iterator(xcb_get_setup(connection));
  while (number-- > 0 && screen.rem > 1) xcb_screen_next(&screen);
  return screen.data;
}

DisplayWatch::~DisplayWatch() { xcb_disconnect(connection); }

DisplaySize DisplayWatch::Size() {
  std::lock_guard guard(lock);
  // This comes first, because a lost connection shows only once it has been read from.
  if (connection) ReadEvents();
  if (!HasConnection()) Connect();
  return HasConnection() ? size : DisplaySize{};
}

bool DisplayWatch::HasConnection() const { return connection && !xcb_connection_has_error(connection); }

void DisplayWatch::Connect() {
  // XCB accepts the null that is here before the first connection. A failed connection must be
  // freed this way, too.
  xcb_disconnect(connection);
  int number = 0;
  connection = ConnectToDisplay(display.c_str(), &number);
  const xcb_screen_t* const screen = FindScreen(connection, number);
  if (!screen) return;
  root = screen->root;
  const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
  xcb_change_window_attributes(connection, root, XCB_CW_EVENT_MASK, &events);
  // The size is asked for after that, so that no change is missed.
  const auto geometry = Own(xcb_get_geometry_reply(connection, xcb_get_geometry(connection, root), nullptr));
  if (geometry) size = {geometry->width, geometry->height};
}

// Reading also finds the end of the connection.
void DisplayWatch::ReadEvents() {
  while (const auto event = Own(xcb_poll_for_event(connection))) {
    // Events that clients send have the top bit of the type set, so they are passed over here.
    if (event->response_type != XCB_CONFIGURE_NOTIFY) continue;
    const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(*event);
    if (change.window == root) size = {change.width, change.height};
  }
}

} // namespace orva::platform
