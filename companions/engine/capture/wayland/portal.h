// This is a client of the desktop portal, which asks the user for leave to capture a screen. The portal is a service on
// the user's bus (org.freedesktop.portal.ScreenCast); the pictures then come through PipeWire.
#pragma once

#include "companions/engine/capture/wayland/interruption.h"
#include "platform/free_with.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include <systemd/sd-bus.h>

namespace orva::wayland {

bool HasPortal(); // asks nobody for leave

// A session lasts as long as its object. Only one thread uses it.
class PortalSession {
 public:
  explicit PortalSession(const Interruption& stop) : stop(stop) {}

  enum class Answer { Granted, Refused, Failed };
  // Waits for the user without limit, but not once it is stopped. `restoreToken` is that of an earlier session, with
  // which there is no dialog, and becomes that of this session. A failure is logged.
  Answer Ask(std::string* restoreToken);

  // ---- After a grant
  uint32_t Node() const { return results.node; }
  int OpenPipeWire(); // returns a connection that the caller closes; -1: there is none

  pollfd File() const { return {sd_bus_get_fd(bus.get()), short(sd_bus_get_events(bus.get())), 0}; }
  enum class State { Open, ClosedByUser, Lost };
  State ReadMessages();

 private:
  using Bus = std::unique_ptr<sd_bus, FreeWith<sd_bus_close_unref>>;
  using Message = std::unique_ptr<sd_bus_message, FreeWith<sd_bus_message_unref>>;
  struct Results {
    std::string session, restoreToken;
    uint32_t node = 0;
  };

  bool Connect();
  bool Listen(const std::string& sender, const std::string& interface, const char* member,
              const std::string& about = {});
  Message NewCall(const char* method) const;
  uint32_t Property(const char* name) const; // 0: there is none
  Answer Request(Message call, const std::function<void(sd_bus_message*)>& addOptions);
  Answer Await(const std::string& request);
  void ReadResults(sd_bus_message* response);
  bool IsEnd(sd_bus_message* message) const;
  Answer Fail(const char* what, int error) const;

  const Interruption& stop;
  Bus bus;
  Results results;
  uint32_t requests = 0;
};

} // namespace orva::wayland
