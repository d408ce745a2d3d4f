// GNOME ends the sharing of a screen by itself when it locks, and when a monitor gets another size, scale or place. A
// client is told the same as when the user ends it. This finds out which it was.
#pragma once

#include "engine/capture/wayland/user_bus.h"
#include "platform/interruption.h"

#include <chrono>

namespace orva::wayland {

// On other desktops it says that nothing is locked and that the user has ended the sharing.
class Gnome {
 public:
  explicit Gnome(UserBus& bus) : bus(bus) {} // connected before the first call
  bool Listen();

  // Waits while the screen is locked, because what is asked for meanwhile needs the user. Returns false when stopped.
  bool AwaitUnlock(const platform::Interruption& stop);

  void Note(sd_bus_message* signal); // is shown all that come
  // Called when a sharing has just ended. It waits a moment, since GNOME reports a lock only when the lock screen is
  // visible.
  bool HasEndedSharing(const platform::Interruption& stop);

 private:
  using Clock = std::chrono::steady_clock;
  bool IsLocked() const;

  UserBus& bus;
  Clock::time_point monitorsChanged;
};

} // namespace orva::wayland
