// Reports the events of the login session that the process belongs to, as logind tells them on the system bus.
#pragma once

#include "platform/leavable_thread.h"

#include <cstdint>
#include <functional>
#include <memory>

namespace orva::platform {

enum class SessionEvent { ConsoleConnect, ConsoleDisconnect, Lock, Unlock };
using SessionHandler = std::function<void(SessionEvent event, uint32_t sessionNumber)>;

// For as long as the watch lives, the handler is called, on a thread of this class, when the session leaves the console
// or returns to it, and when it is locked or unlocked. Without a bus, logind or a session nothing comes and no thread
// remains.
class LoginSessionWatch {
 public:
  explicit LoginSessionWatch(SessionHandler handler);
  ~LoginSessionWatch(); // waits neither for the bus nor for the handler
  LoginSessionWatch(const LoginSessionWatch&) = delete;
  LoginSessionWatch& operator=(const LoginSessionWatch&) = delete;

 private:
  class Link;
  const std::shared_ptr<Link> link;
  const LeavableThread thread;
};

} // namespace orva::platform
