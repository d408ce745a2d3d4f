// A Whereabouts follows one camera as it is unplugged and plugged in again, at the same port or another. Equal cameras
// that were there beside it are not taken for it.
#pragma once

#include "platform/camera.h"

#include <mutex>

namespace orva {

class Whereabouts { // Any thread may use it.
 public:
  explicit Whereabouts(const platform::CameraEntry& found) : camera(found) { NoteTwins(); }
  std::string Path(); // empty while the camera is unplugged

 private:
  bool IsHere(const platform::CameraEntry& other) const;
  void NoteTwins();

  std::mutex lock; // guards the rest
  platform::CameraEntry camera;
  std::vector<std::string> twinPorts;
};

} // namespace orva
