// A WindowHook listens to the host window in which an object displays video. It makes the engine redraw after a resize
// and passes other messages to the owner. The owner must let in one thread at a time.
#pragma once

#include "engine/api/handles.h"
#include "platform/window.h"

#include <optional>

namespace orva {

class WindowHook {
 public:
  // `display` is the component that draws into the window. When it changes, the owner has to attach again.
  // `onOtherMessage` runs on the thread that sends the message. Window 0 only detaches.
  void Attach(WindowHandle window, EngineHandle display, platform::WindowHandler onOtherMessage = nullptr,
              uint32_t stream = 0);
  void Detach() { listener.reset(); }
  bool IsAttached() const { return listener.has_value(); }

 private:
  std::optional<platform::WindowListener> listener;
};

} // namespace orva
