// GNOME ends the sharing of a screen by itself when it locks, and when a monitor gets another size, scale or place. A
// client is told the same as when the user ends it. This finds out which it was.
#pragma once

#include "engine/capture/wayland/user_bus.h"
#include "platform/interruption.h"

#include <chrono>
#include <optional>
#include <string>
#include <vector>

namespace orva::wayland {

// On other desktops it says that nothing is in the way and that the user has ended the sharing.
class Gnome {
 public:
  struct Monitor {
    int x = 0, y = 0; // of its upper left corner on the desktop
    std::string connector, name;
  };

  explicit Gnome(UserBus& bus) : bus(bus) {} // connected before the first call
  bool Listen();

  // Waits while the screen is locked, and while the monitor is not there, as when it sleeps or a KVM switch is turned:
  // what is asked for meanwhile needs the user. Without a monitor any will do. Returns false when stopped.
  bool AwaitScreen(const std::optional<Monitor>& monitor, const platform::Interruption& stop);
  std::optional<Monitor> MonitorAt(int x, int y) const;

  void Note(sd_bus_message* signal); // is shown all that come
  // Called when a sharing has just ended. Returns whether GNOME has ended it, and not the user. It waits a moment,
  // since GNOME reports a lock only when the lock screen is visible.
  bool AwaitReason(const platform::Interruption& stop);

 private:
  using Clock = std::chrono::steady_clock;
  bool IsLocked() const;
  std::optional<std::vector<Monitor>> Monitors() const; // none: GNOME doesn't tell

  UserBus& bus;
  Clock::time_point monitorsChanged;
};

} // namespace orva::wayland
