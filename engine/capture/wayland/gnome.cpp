#include "engine/capture/wayland/gnome.h"

#include "companions/log.h"

#include <utility>

namespace orva::wayland {
namespace {

using namespace std::chrono_literals;

constexpr char Shell[] = "org.gnome.Shell", ScreenSaver[] = "org.gnome.ScreenSaver",
               Monitors[] = "org.gnome.Mutter.DisplayConfig", MonitorsChanged[] = "MonitorsChanged";

} // namespace

bool Gnome::Listen() {
  return bus.Listen(ScreenSaver, ScreenSaver, "ActiveChanged") && bus.Listen(Monitors, Monitors, MonitorsChanged);
}

// The service is started by the first question, so only GNOME is asked.
bool Gnome::IsLocked() const {
  sd_bus_message* answer = nullptr;
  int isLocked = 0;
  if (!bus.Has(Shell)) return false;
  sd_bus_call_method(bus.Get(), ScreenSaver, "/org/gnome/ScreenSaver", ScreenSaver, "GetActive", nullptr, &answer, "");
  const UserBus::Message owner(answer);
  return answer && sd_bus_message_read(answer, "b", &isLocked) > 0 && isLocked;
}

bool Gnome::AwaitUnlock(const platform::Interruption& stop) {
  constexpr auto LongestWait = 5s; // a GNOME that ends tells nothing
  bool wasLocked = false;
  while (IsLocked()) {
    if (!std::exchange(wasLocked, true)) CompanionLog("Capture( Desktop ) IS LOCKED: IT GOES ON WHEN IT IS UNLOCKED");
    const auto signal = bus.Next();
    if (signal && !*signal && !stop.Wait(LongestWait, {bus.File()})) return false;
  }
  return true;
}

void Gnome::Note(sd_bus_message* signal) {
  if (sd_bus_message_is_signal(signal, Monitors, MonitorsChanged)) monitorsChanged = Clock::now();
}

bool Gnome::HasEndedSharing(const platform::Interruption& stop) {
  constexpr std::chrono::milliseconds LongestDelay = 1s, Pause = 100ms;
  if (!bus.Has(Shell)) return false;
  const Clock::time_point ended = Clock::now();
  while (Clock::now() < ended + LongestDelay) {
    while (const auto signal = bus.Next()) {
      if (!*signal) break;
      Note(signal->get());
    }
    if (monitorsChanged > ended - LongestDelay || IsLocked()) return true;
    if (!stop.Wait(Pause, {bus.File()})) return true;
  }
  return false;
}

} // namespace orva::wayland
