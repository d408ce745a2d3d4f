/*
 * Asks GNOME over the user's bus whether its screen is locked and which monitors it shows, to
 * learn when a sharing can begin and who has ended one. Both waits ask for the state anew in each
 * round, and signals on the bus cut their pauses short. The one thing kept between calls is the
 * time of the last change of monitors: Note sets it and AwaitReason compares it, so whoever reads
 * the same bus has to pass its signals to Note.
 */
#include "engine/capture/wayland/gnome.h"

#include "companions/log.h"

#include <algorithm>
#include <utility>

namespace orva::wayland {
namespace {

using namespace std::chrono_literals;

constexpr char Shell[] = "org.gnome.Shell", ScreenSaver[] = "org.gnome.ScreenSaver",
               Displays[] = "org.gnome.Mutter.DisplayConfig", MonitorsChanged[] = "MonitorsChanged";

} // namespace

bool Gnome::Listen() {
  return bus.Listen(ScreenSaver, ScreenSaver, "ActiveChanged") && bus.Listen(Displays, Displays, MonitorsChanged);
}

// The service is started by the first question, so only GNOME is asked.
bool Gnome::IsLocked() const {
  sd_bus_message* answer = nullptr;
  // sd-bus stores a 'b' in an int, for which a bool would be too small. Without an answer the
  // screen counts as unlocked.
  int isLocked = 0;
  if (!bus.Has(Shell)) return false;
  sd_bus_call_method(bus.Get(), ScreenSaver, "/org/gnome/ScreenSaver", ScreenSaver, "GetActive", nullptr, &answer, "");
  const UserBus::Message owner(answer);
  return answer && sd_bus_message_read(answer, "b", &isLocked) > 0 && isLocked;
}

// The answer has the monitors, the areas of the desktop with what shows each, and other properties.
std::optional<std::vector<Gnome::Monitor>> Gnome::Monitors() const {
  sd_bus_message* answer = nullptr;
  sd_bus_call_method(bus.Get(), Displays, "/org/gnome/Mutter/DisplayConfig", Displays, "GetCurrentState", nullptr,
                     &answer, "");
  const UserBus::Message owner(answer);
  if (!answer) return std::nullopt;
  std::vector<Monitor> monitors;
  // A message is read strictly in order, so the monitors with their modes are skipped to reach the
  // areas.
  sd_bus_message_skip(answer, "ua((ssss)a(siiddada{sv})a{sv})");
  sd_bus_message_enter_container(answer, 'a', "(iiduba(ssss)a{sv})");
  while (sd_bus_message_enter_container(answer, 'r', "iiduba(ssss)a{sv}") > 0) {
    int x = 0, y = 0;
    const char *connector = nullptr, *maker = nullptr, *model = nullptr, *serial = nullptr;
    sd_bus_message_read(answer, "ii", &x, &y);
    sd_bus_message_skip(answer, "dub");
    sd_bus_message_enter_container(answer, 'a', "(ssss)");
    // Monitors that mirror each other share an area and become entries with the same x and y.
    while (sd_bus_message_read(answer, "(ssss)", &connector, &maker, &model, &serial) > 0)
      monitors.push_back({x, y, connector, std::string(maker) + " " + model + " " + serial});
    sd_bus_message_exit_container(answer);
    sd_bus_message_skip(answer, "a{sv}");
    // This fails when part of an area is still unread, and what follows could not be read
    // correctly.
    if (sd_bus_message_exit_container(answer) < 0) break;
  }
  return monitors;
}

// Only the exact corner matches. Of mirrored monitors the first one listed is returned.
std::optional<Gnome::Monitor> Gnome::MonitorAt(int x, int y) const {
  if (bus.Has(Shell))
    for (const Monitor& monitor : Monitors().value_or(std::vector<Monitor>()))
      if (monitor.x == x && monitor.y == y) return monitor;
  return std::nullopt;
}

bool Gnome::AwaitScreen(const std::optional<Monitor>& monitor, const platform::Interruption& stop) {
  constexpr auto LongestWait = 5s; // a GNOME that ends tells nothing
  // One that comes back through a dock may be at another connector. Another one at its place is the user's to choose.
  const auto isWanted = [&](const Monitor& shown) {
    return !monitor || shown.name == monitor->name || shown.connector == monitor->connector;
  };
  // No answer counts as there, or the wait might never end. An empty list does not, even if any
  // monitor will do.
  const auto isThere = [&] {
    const auto shown = Monitors();
    return !shown || std::ranges::any_of(*shown, isWanted);
  };
  const char* reason = nullptr;
  while (bus.Has(Shell)) {
    const char* const now = IsLocked() ? "IS LOCKED" : isThere() ? nullptr : "HAS LOST ITS MONITOR";
    if (!now) return true;
    if (std::exchange(reason, now) != now) CompanionLog("Capture( Desktop ) %s: IT GOES ON AFTERWARDS", now);
    // A queued signal leads straight to the next round. Only an empty queue leads to the wait.
    const auto signal = bus.Next();
    if (signal && !*signal && !stop.Wait(LongestWait, {bus.File()})) return false;
  }
  return true;
}

void Gnome::Note(sd_bus_message* signal) {
  if (sd_bus_message_is_signal(signal, Displays, MonitorsChanged)) monitorsChanged = Clock::now();
}

bool Gnome::AwaitReason(const platform::Interruption& stop) {
  constexpr std::chrono::milliseconds LongestDelay = 1s, Pause = 100ms;
  if (!bus.Has(Shell)) return false;
  const Clock::time_point ended = Clock::now();
  while (Clock::now() < ended + LongestDelay) {
    while (const auto signal = bus.Next()) {
      if (!*signal) break;
      Note(signal->get());
    }
    // A change shortly before the end counts as well: if the sharing ended at 10.0 s, one noted at
    // 9.4 s is a reason and one at 8.9 s is not.
    if (monitorsChanged > ended - LongestDelay || IsLocked()) return true;
    if (!stop.Wait(Pause, {bus.File()})) return true;
  }
  return false;
}

} // namespace orva::wayland
