// This is a client of the desktop portal, which asks the user for permission to capture a screen. The portal is a
// service on the user's bus (org.freedesktop.portal.ScreenCast); the pictures then come through PipeWire.
#pragma once

#include "engine/capture/wayland/gnome.h"

#include <cstdint>
#include <functional>
#include <string>

namespace orva::wayland {

bool HasPortal(); // asks nobody for leave

// A session lasts as long as its object. Only one thread uses it.
class PortalSession {
 public:
  explicit PortalSession(const platform::Interruption& stop) : stop(stop) {}

  // Closed: the desktop has ended the session by itself, and would share the screen again.
  enum class Answer { Granted, Refused, Failed, Closed, NoPortal };
  // Waits for the user without limit, and for a locked desktop, but not once it is stopped. `restoreToken` is that of
  // an earlier session, with which there is no dialog, and becomes that of this session. So does `monitor`, the one
  // that is shared: while it is away, there would be a dialog. A failure is logged.
  Answer Ask(std::string* restoreToken, std::optional<Gnome::Monitor>* monitor);

  // ---- After a grant
  uint32_t Node() const { return results.node; }
  int OpenPipeWire(); // returns a connection that the caller closes; -1: there is none

  pollfd File() const { return bus.File(); }
  enum class State { Open, ClosedByUser, ClosedByDesktop, Lost };
  State ReadMessages();

 private:
  using Message = UserBus::Message;
  struct Results {
    std::string session, restoreToken;
    uint32_t node = 0;
    int x = 0, y = 0; // where the screen is on the desktop
  };

  Message NewCall(const char* method) const;
  Answer Request(Message call, const std::function<void(sd_bus_message*)>& addOptions);
  Answer Await(const std::string& request);
  void ReadResults(sd_bus_message* response);
  void ReadPosition(sd_bus_message* stream);
  bool IsClosed(sd_bus_message* message) const;
  bool ReportCloser(); // returns whether it was the desktop, and not the user
  Answer Fail(const char* what, int error, Answer answer = Answer::Failed) const;

  const platform::Interruption& stop;
  UserBus bus;
  Gnome gnome{bus};
  Results results;
  uint32_t requests = 0;
};

} // namespace orva::wayland
