// Passes on the messages of the host's windows. The library only listens: the host's own handling of its window is
// never touched.
//
// The size messages of an X11 window come on a thread of this layer, every other message on the thread that sends it.
// No lock is held while a handler runs. Any thread may use this.
#pragma once

#include <cstdint>
#include <functional>

namespace orva::platform {

using WindowHandle = uintptr_t;

namespace window_message {
inline constexpr uint32_t Size = 0x5;      // b = height << 16 | width
inline constexpr uint32_t Power = 0x218;   // a = event, b = address of its record
inline constexpr uint32_t Session = 0x2B1; // a = event 1..9, b = session number
} // namespace window_message

namespace session_event {
inline constexpr uintptr_t ConsoleConnect = 1, ConsoleDisconnect = 2, Lock = 7, Unlock = 8;
}

struct WindowMessage {
  uint32_t kind;
  uintptr_t a = 0;
  intptr_t b = 0;
};
using WindowHandler = std::function<void(const WindowMessage&)>;

// A listener hears the messages of one window for as long as it lives. A window may have any number of listeners.
class WindowListener {
 public:
  WindowListener(WindowHandle window, WindowHandler handler);
  // Waits for calls of the handler on other threads, a second at most: they may need a lock that the caller holds.
  ~WindowListener();
  WindowListener(const WindowListener&) = delete;
  WindowListener& operator=(const WindowListener&) = delete;

 private:
  const uint64_t number;
};

// Looks on the display that DISPLAY names. A window that GTK has only just made counts, too.
bool IsWindow(WindowHandle window);

// Hands a message to the window's listeners, the latest first.
void SendWindowMessage(WindowHandle window, const WindowMessage& message);

} // namespace orva::platform
