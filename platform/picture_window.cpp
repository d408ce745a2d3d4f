#include "platform/picture_window.h"

#include "platform/display_watch.h"
#include "platform/xcb_reply.h"

#include <map>
#include <mutex>

#include <xcb/xcb.h>

namespace orva::platform {
std::shared_ptr<const PictureWindow> PictureWindow::In(uint32_t hostWindow) {
  static std::mutex& lock = *new std::mutex; // guards the next; displays may outlive static objects
  static auto& known = *new std::map<uint32_t, std::weak_ptr<const PictureWindow>>;
  xcb_connection_t* const connection = ConnectToDisplay();
  auto own = std::make_shared<const PictureWindow>(connection, hostWindow);
  if (xcb_connection_has_error(connection)) return nullptr;
  const std::lock_guard guard(lock);
  std::erase_if(known, [](const auto& entry) { return entry.second.expired(); });
  if (auto shared = known[hostWindow].lock()) return shared;
  known[hostWindow] = own;
  return own;
}

PictureWindow::PictureWindow(xcb_connection_t* connection, uint32_t hostWindow)
    : connection(connection), hostWindow(hostWindow), id(xcb_generate_id(connection)) {
  const uint32_t attributes[] = {XCB_BACK_PIXMAP_NONE, XCB_GRAVITY_NORTH_WEST}, below = XCB_STACK_MODE_BELOW;
  xcb_create_window(connection, XCB_COPY_FROM_PARENT, id, hostWindow, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                    XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXMAP | XCB_CW_BIT_GRAVITY, attributes);
  xcb_configure_window(connection, id, XCB_CONFIG_WINDOW_STACK_MODE, &below);
  WaitForServer(connection);
}

PictureWindow::~PictureWindow() {
  const auto askedState = xcb_get_window_attributes(connection, id);
  const auto askedSize = xcb_get_geometry(connection, id);
  const auto state = Own(xcb_get_window_attributes_reply(connection, askedState, nullptr));
  const auto size = Own(xcb_get_geometry_reply(connection, askedSize, nullptr));
  if (state && size && state->map_state == XCB_MAP_STATE_VIEWABLE) LeavePicture(size->width, size->height, size->depth);
  xcb_disconnect(connection); // which also ends the window
}

void PictureWindow::LeavePicture(uint32_t width, uint32_t height, uint8_t depth) const {
  const uint32_t copy = xcb_generate_id(connection), context = xcb_generate_id(connection), noEvents = 0;
  xcb_create_pixmap(connection, depth, copy, id, width, height);
  xcb_create_gc(connection, context, id, XCB_GC_GRAPHICS_EXPOSURES, &noEvents);
  xcb_copy_area(connection, id, copy, context, 0, 0, 0, 0, width, height);
  xcb_destroy_window(connection, id);
  xcb_copy_area(connection, copy, hostWindow, context, 0, 0, 0, 0, width, height);
  WaitForServer(connection);
}

} // namespace orva::platform
