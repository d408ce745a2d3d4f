// The child window that has the pictures of a host's window. All painters of that window in this process share it, so
// that the latest picture shows, and windows that the host itself has put there stay above it.
#pragma once

#include <cstdint>
#include <memory>

struct xcb_connection_t;

namespace orva::platform {

class PictureWindow {
 public:
  static std::shared_ptr<const PictureWindow> In(uint32_t hostWindow); // null: the display server doesn't respond
  PictureWindow(xcb_connection_t* connection, uint32_t hostWindow);    // takes the connection
  PictureWindow(const PictureWindow&) = delete;
  PictureWindow& operator=(const PictureWindow&) = delete;
  ~PictureWindow(); // leaves the last picture in the host's window

  uint32_t Id() const { return id; }                                                // hidden until a painter shows it
  static constexpr bool IsFit(uint8_t depth) { return depth == 24 || depth == 32; } // takes pictures as they are

 private:
  void LeavePicture(uint32_t width, uint32_t height, uint8_t depth) const;

  xcb_connection_t* const connection;
  const uint32_t hostWindow, id;
};

} // namespace orva::platform
