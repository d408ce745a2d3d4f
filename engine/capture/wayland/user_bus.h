// This is a connection to the bus of the user's session, on which the services of the desktop answer.
#pragma once

#include "platform/free_with.h"

#include <memory>
#include <optional>
#include <string>

#include <poll.h>
#include <systemd/sd-bus.h>

namespace orva::wayland {

// Only one thread uses it.
class UserBus {
 public:
  using Message = std::unique_ptr<sd_bus_message, FreeWith<sd_bus_message_unref>>;

  int Connect(); // returns 0, or an error as errno has it
  sd_bus* Get() const { return bus.get(); }
  // Signals may come before a call that causes them has returned, so this is called before all others. `about` is the
  // signal's first argument, if only some count.
  bool Listen(const std::string& sender, const std::string& interface, const char* member,
              const std::string& about = {});
  bool Has(const char* service) const; // it runs now

  // Returns the next signal, and null when there is none yet. Nothing: the bus has gone.
  std::optional<Message> Next();
  pollfd File() const { return {sd_bus_get_fd(bus.get()), short(sd_bus_get_events(bus.get())), 0}; }

 private:
  std::unique_ptr<sd_bus, FreeWith<sd_bus_close_unref>> bus;
};

} // namespace orva::wayland
