// Connects to an X11 display server, and tells whether it is there. Any thread may use this.
#pragma once

#include <mutex>
#include <string>

struct xcb_connection_t;

namespace orva::platform {

// XCB looks its key up through one static buffer, so only one thread at a time may connect. The lock is for libraries
// that connect by themselves.
std::mutex& DisplayConnectLock();
xcb_connection_t* ConnectToDisplay(const char* display = nullptr); // as xcb_connect

// A watch keeps a connection from the first question on. A server that resets itself when its last client leaves
// therefore doesn't, and a question costs no round trip.
class DisplayWatch {
 public:
  explicit DisplayWatch(std::string display) : display(std::move(display)) {}
  ~DisplayWatch();
  bool Responds();

 private:
  const std::string display;
  std::mutex lock; // guards the connection
  xcb_connection_t* connection = nullptr;
};

} // namespace orva::platform
