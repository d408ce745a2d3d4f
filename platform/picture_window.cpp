/*
 * Keeps one child window per host window, at the bottom of the host's stack, and shares it through
 * weak pointers, so it ends with its last user. Each window has a connection of its own, which it
 * closes at its end. Before that, a window that is still visible has its picture copied into the
 * host's window, so that the host doesn't fall back to what was there before.
 */
#include "platform/picture_window.h"

#include "platform/display_watch.h"
#include "platform/xcb_reply.h"

#include <map>
#include <mutex>

#include <xcb/xcb.h>

namespace orva::platform {
namespace {

struct Look {
  uint8_t depth = XCB_COPY_FROM_PARENT;
  uint32_t visual = XCB_COPY_FROM_PARENT, colors = XCB_COPY_FROM_PARENT;
};

// Pictures have 8 bits a color. Where the host's window has more or fewer, the server converts them if their own window
// has the visual that it keeps for programs with transparency.
Look LookIn(xcb_connection_t* connection, uint32_t hostWindow) {
  constexpr uint8_t PictureDepth = 32;
  const auto host = Own(xcb_get_geometry_reply(connection, xcb_get_geometry(connection, hostWindow), nullptr));
  // An empty Look means that the child takes over depth, visual and colormap from its parent. That
  // also serves when the host's window can't be queried.
  if (!host || PictureWindow::IsFit(host->depth)) return {};
  auto screen = xcb_setup_roots_iterator(xcb_get_setup(connection));
  while (screen.rem > 1 && screen.data->root != host->root) xcb_screen_next(&screen);
  for (auto depth = xcb_screen_allowed_depths_iterator(screen.data); depth.rem; xcb_depth_next(&depth)) {
    if (depth.data->depth != PictureDepth || !depth.data->visuals_len) continue;
    // A window whose visual differs from its parent's can't inherit the parent's colormap, so it
    // gets one made for this visual.
    const Look look = {PictureDepth, xcb_depth_visuals(depth.data)->visual_id, xcb_generate_id(connection)};
    xcb_create_colormap(connection, XCB_COLORMAP_ALLOC_NONE, look.colors, host->root, look.visual);
    return look;
  }
  return {};
}

} // namespace

std::shared_ptr<const PictureWindow> PictureWindow::In(uint32_t hostWindow) {
  static std::mutex& lock = *new std::mutex; // guards the next; displays may outlive static objects
  static auto& known = *new std::map<uint32_t, std::weak_ptr<const PictureWindow>>;
  xcb_connection_t* const connection = ConnectToDisplay();
  // Created before the lock is taken, so a slow server doesn't hold up others. If a shared window
  // turns out to exist, this one is dropped after the guard, which was declared later, has
  // released the lock.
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
  const Look look = LookIn(connection, hostWindow);
  const uint32_t noBorder = 0, below = XCB_STACK_MODE_BELOW;
  // The values must stand in the order of their mask bits. Without a background the server doesn't
  // clear the window before a picture comes, and a border pixel is required where the depth
  // differs from the parent's.
  const uint32_t attributes[] = {XCB_BACK_PIXMAP_NONE, noBorder, XCB_GRAVITY_NORTH_WEST, look.colors};
  xcb_create_window(connection, look.depth, id, hostWindow, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, look.visual,
                    XCB_CW_BACK_PIXMAP | XCB_CW_BORDER_PIXEL | XCB_CW_BIT_GRAVITY | XCB_CW_COLORMAP, attributes);
  xcb_configure_window(connection, id, XCB_CONFIG_WINDOW_STACK_MODE, &below);
  WaitForServer(connection);
}

PictureWindow::~PictureWindow() {
  // Both requests go out before either reply is awaited, which saves a round trip.
  const auto askedState = xcb_get_window_attributes(connection, id);
  const auto askedSize = xcb_get_geometry(connection, hostWindow);
  const auto state = Own(xcb_get_window_attributes_reply(connection, askedState, nullptr));
  const auto size = Own(xcb_get_geometry_reply(connection, askedSize, nullptr));
  if (state && size && state->map_state == XCB_MAP_STATE_VIEWABLE) LeavePicture(size->width, size->height, size->depth);
  xcb_disconnect(connection); // which also ends the window
}

// The child's picture is on the screen only, so it is copied to a pixmap before the child is
// destroyed. The way back clips at children, so the host's own child windows aren't painted over.
// The pixmap has the host's depth, as xcb_copy_area demands.
void PictureWindow::LeavePicture(uint32_t width, uint32_t height, uint8_t depth) const {
  const uint32_t copy = xcb_generate_id(connection), context = xcb_generate_id(connection), noEvents = 0;
  const uint32_t withChildren[] = {XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS, noEvents};
  const uint32_t withoutChildren = XCB_SUBWINDOW_MODE_CLIP_BY_CHILDREN;
  xcb_create_pixmap(connection, depth, copy, hostWindow, width, height);
  xcb_create_gc(connection, context, hostWindow, XCB_GC_SUBWINDOW_MODE | XCB_GC_GRAPHICS_EXPOSURES, withChildren);
  xcb_copy_area(connection, hostWindow, copy, context, 0, 0, 0, 0, width, height);
  xcb_destroy_window(connection, id);
  xcb_change_gc(connection, context, XCB_GC_SUBWINDOW_MODE, &withoutChildren);
  xcb_copy_area(connection, copy, hostWindow, context, 0, 0, 0, 0, width, height);
  WaitForServer(connection);
}

} // namespace orva::platform
