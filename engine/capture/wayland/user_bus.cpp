/*
 * Wraps a connection to the user's bus: calls to the bus daemon subscribe to signals and look up
 * services, and Next hands out incoming messages one at a time. Connect has to succeed before the
 * rest is used.
 */
#include "engine/capture/wayland/user_bus.h"

#include <cstdlib>

namespace orva::wayland {
namespace {

constexpr char BusItself[] = "org.freedesktop.DBus", BusPath[] = "/org/freedesktop/DBus";

} // namespace

int UserBus::Connect() {
  sd_bus* connection = nullptr;
  const int result = sd_bus_open_user(&connection);
  bus.reset(connection);
  return result < 0 ? -result : 0;
}

// With `about` given, the rule ends in arg0='...', so the daemon itself holds back signals about
// other things.
bool UserBus::Listen(const std::string& sender, const std::string& interface, const char* member,
                     const std::string& about) {
  std::string rule = "type='signal',sender='" + sender + "',interface='" + interface + "',member='" + member + "'";
  if (!about.empty()) rule += ",arg0='" + about + "'";
  return sd_bus_call_method(bus.get(), BusItself, BusPath, BusItself, "AddMatch", nullptr, nullptr, "s",
                            rule.c_str()) >= 0;
}

bool UserBus::Has(const char* service) const {
  sd_bus_message* answer = nullptr;
  int isThere = 0;
  sd_bus_call_method(bus.get(), BusItself, BusPath, BusItself, "NameHasOwner", nullptr, &answer, "s", service);
  const Message owner(answer);
  return answer && sd_bus_message_read(answer, "b", &isThere) > 0 && isThere;
}

std::optional<UserBus::Message> UserBus::Next() {
  while (true) {
    sd_bus_message* message = nullptr;
    const int processed = sd_bus_process(bus.get(), &message);
    if (processed < 0) return std::nullopt;
    // A positive result without a message means that sd-bus did some work of its own, so there may
    // be more to process; zero means that nothing is left.
    if (message || !processed) return Message(message);
  }
}

} // namespace orva::wayland
