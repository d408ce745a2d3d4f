// Connects to an X11 display server, and tells whether it is there and how large its screen is. Any thread may use
// this.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>

struct xcb_connection_t;
struct xcb_screen_t;

namespace orva::platform {

// XCB looks its key up through one static buffer, so only one thread at a time may connect. The lock is for libraries
// that connect by themselves.
std::mutex& DisplayConnectLock();
xcb_connection_t* ConnectToDisplay(const char* display = nullptr, int* screen = nullptr); // as xcb_connect
const xcb_screen_t* FindScreen(xcb_connection_t* connection, int number); // null: the server doesn't respond

struct DisplaySize {
  uint32_t width = 0, height = 0;
  bool operator==(const DisplaySize&) const = default;
};

// A watch keeps a connection from the first question on. A server that resets itself when its last client leaves
// therefore doesn't, and a question costs no round trip.
class DisplayWatch {
 public:
  explicit DisplayWatch(std::string display) : display(std::move(display)) {}
  ~DisplayWatch();
  DisplaySize Size(); // zeros: the server doesn't respond

 private:
  void Connect();
  void ReadEvents();
  bool HasConnection() const;

  const std::string display;
  std::mutex lock; // guards the rest
  xcb_connection_t* connection = nullptr;
  uint32_t root = 0; // the window that has the size of the screen
  DisplaySize size;
};

} // namespace orva::platform
