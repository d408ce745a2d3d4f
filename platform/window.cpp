/*
 * Asks the display server for a window's attributes and takes a reply as proof that it exists.
 * After a first miss, it has the toolkit send what it may still hold back, then asks again every
 * 10 ms for about half a second.
 */
#include "platform/window.h"

#include "platform/display_watch.h"
#include "platform/toolkit.h"
#include "platform/xcb_reply.h"

#include <chrono>
#include <thread>

#include <xcb/xcb.h>

namespace orva::platform {
namespace {

bool HasWindow(xcb_connection_t* connection, xcb_window_t window) {
  return Own(xcb_get_window_attributes_reply(connection, xcb_get_window_attributes(connection, window), nullptr)) !=
         nullptr;
}

} // namespace

bool IsWindow(WindowHandle window) {
  constexpr auto LongestWait = std::chrono::milliseconds(500), Pause = std::chrono::milliseconds(10);
  const std::unique_ptr<xcb_connection_t, FreeWith<xcb_disconnect>> connection(ConnectToDisplay());
  if (HasWindow(connection.get(), window)) return true;
  // A broken connection gives no reply either, and waiting would not change that.
  if (xcb_connection_has_error(connection.get()) || !SendToolkitRequests()) return false;
  const auto end = std::chrono::steady_clock::now() + LongestWait;
  bool exists = false;
  while (!exists && std::chrono::steady_clock::now() < end) {
    std::this_thread::sleep_for(Pause);
    exists = HasWindow(connection.get(), window);
  }
  return exists;
}

} // namespace orva::platform
