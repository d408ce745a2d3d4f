/*
 * Connects once in the constructor, then asks the server for the picture of the root window on
 * each read. A failed connection leaves root and depth at 0, and IsConnected tells of it.
 */
#include "platform/display_reader.h"

#include <xcb/shm.h>
#include <xcb/xcb.h>

namespace orva::platform {

DisplayReader::DisplayReader(const std::string& display) {
  int number = 0;
  connection = ConnectToDisplay(display.c_str(), &number);
  if (const xcb_screen_t* const screen = FindScreen(connection, number))
    root = screen->root, depth = screen->root_depth;
}

DisplayReader::~DisplayReader() { xcb_disconnect(connection); }

bool DisplayReader::IsConnected() const { return !xcb_connection_has_error(connection); }

bool DisplayReader::SharesMemory() const {
  const xcb_query_extension_reply_t* extension = xcb_get_extension_data(connection, &xcb_shm_id);
  return extension && extension->present;
}

std::span<uint8_t> DisplayReader::Read(DisplaySize size) {
  constexpr uint32_t AllBits = ~0u;
  const xcb_get_image_cookie_t request = xcb_get_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP, root, 0, 0,
                                                       uint16_t(size.width), uint16_t(size.height), AllBits);
  xcb_get_image_reply_t* const image = xcb_get_image_reply(connection, request, nullptr);
  // The returned span points into this reply, so the object keeps it. The reset frees the previous
  // one, even when this request has failed.
  reply.reset(image);
  if (!image) return {};
  return {xcb_get_image_data(image), size_t(xcb_get_image_data_length(image))};
}

} // namespace orva::platform
