// The test gets a display of its own: an X server without a screen, and windows on it that the test fills and looks at.
#pragma once

#include "tests/support/patterns.h"

#include <cstdint>
#include <string>

#include <sys/types.h>

struct xcb_connection_t;

namespace orva::test {

// Starts Xvfb on a free display and names it in DISPLAY; it ends with the object, or with the test if that crashes.
// Tests may run side by side. Make it before the threads that read the environment.
class VirtualDisplay {
 public:
  // Without shared memory it is like a display on another machine.
  VirtualDisplay(int width, int height, bool hasSharedMemory = true, int depth = 24);
  VirtualDisplay(const VirtualDisplay&) = delete;
  VirtualDisplay& operator=(const VirtualDisplay&) = delete;
  ~VirtualDisplay();

  bool IsRunning() const { return server > 0; }
  void Resize(int width, int height); // to a smaller screen than at first
  void Freeze(bool isFrozen);         // a frozen server returns nothing
  void End();

 private:
  void Start(const std::string& name, const std::string& screen, bool hasSharedMemory);

  pid_t server = 0;
  std::string formerDisplay;
};

// The window must lie on the screen and be uncovered.
RgbFrame ScreenshotOf(xcb_connection_t* connection, uintptr_t window, int width, int height);

class TestWindow {
 public:
  TestWindow(int x, int y, int width, int height);
  TestWindow(const TestWindow&) = delete;
  TestWindow& operator=(const TestWindow&) = delete;
  ~TestWindow();

  uint32_t Handle() const { return window; }
  void Fill(int x, int y, int width, int height, const Color& color);
  void ShowNumber(uint32_t number); // the numbered frame of patterns.h, all at once
  void Resize(int width, int height);
  void SetVisible(bool isVisible);
  RgbFrame Screenshot() const { return ScreenshotOf(connection, window, width, height); }

 private:
  void FillOn(uint32_t drawable, int x, int y, int width, int height, const Color& color);
  void Sync(); // returns when the server has done everything so far

  xcb_connection_t* connection;
  uint32_t window = 0, context = 0;
  int width, height;
};

} // namespace orva::test
