// How replies of the display server are taken.
#pragma once

#include "platform/free_with.h"

#include <cstdlib>
#include <memory>

#include <xcb/xcb.h>

namespace orva::platform {

// XCB hands out its replies in memory that the caller frees.
template <class Reply>
auto Own(Reply* reply) {
  return std::unique_ptr<Reply, FreeWith<std::free>>(reply);
}

// Any reply means that the server has worked through what came before.
inline void WaitForServer(xcb_connection_t* connection) {
  Own(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
}

} // namespace orva::platform
