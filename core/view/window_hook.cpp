/*
 * Listens to a host window, so that a size message makes the engine refresh its display and any
 * other message goes to the owner's handler, if there is one.
 */
#include "core/view/window_hook.h"

#include "engine/api/display.h"

#include <utility>

namespace orva {

void WindowHook::Attach(WindowHandle window, EngineHandle display, platform::WindowHandler onOtherMessage,
                        uint32_t stream) {
  Detach();
  if (!window) return;
  // The lambda has its own copies of the handle and the stream, and takes over the handler.
  listener.emplace(window,
                   [display, stream, other = std::move(onOtherMessage)](const platform::WindowMessage& message) {
                     if (message.kind == platform::window_message::Size)
                       LUMSDK_OTHER_REFRESH_DISPLAY_WINDOW(display, stream);
                     else if (other)
                       other(message);
                   });
}

} // namespace orva
