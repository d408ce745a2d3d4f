// This is a USB camera as the kernel would show it. The library talks Video4Linux to it as to a real one, and sees no
// other camera.
#pragma once

#include "tests/support/temporary_directory.h"

#include <map>
#include <mutex>

namespace orva::test {

// "Fake Cam: Fake Cam" sends the numbered frame: YUYV of 320x240 at 30 and of 640x480 at 10, JPEG of 640x480 and
// 640x360 at 30. It has brightness (-64..64), white balance, exposure and pan.
class FakeCamera {
 public:
  FakeCamera();
  ~FakeCamera();

  void PlugIn(int deviceNumber);
  void Unplug() { PlugIn(-1); }
  int32_t Control(uint32_t id);
  std::string Mode(); // the mode that was last set, as "YUYV 320x240"
};

} // namespace orva::test
