// A FollowedCamera finds one camera again after it was unplugged and plugged in, at the same port or another. Equal
// cameras that were there beside it are not taken for it.
#pragma once

#include "platform/camera.h"

#include <mutex>

namespace orva {

class FollowedCamera { // Any thread may use it.
 public:
  explicit FollowedCamera(const platform::CameraEntry& found) : camera(found) { NoteEqualOnes(); }
  std::string Path(); // empty while the camera is unplugged

 private:
  bool IsHere(const platform::CameraEntry& other) const;
  void NoteEqualOnes();

  std::mutex lock; // guards the rest
  platform::CameraEntry camera;
  std::vector<std::string> portsOfEqualOnes;
};

} // namespace orva
