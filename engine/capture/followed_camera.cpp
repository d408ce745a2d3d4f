/*
 * Keeps the path of one camera current. Path tries the remembered path first, then looks through
 * the present cameras for the same port and name, and last for the same name at a port where no
 * equal camera was noted. A find replaces the remembered camera.
 */
#include "engine/capture/followed_camera.h"

#include <algorithm>

namespace orva {

using platform::CameraEntry;

std::string FollowedCamera::Path() {
  const std::lock_guard guard(lock);
  if (const auto there = platform::Camera(camera.path).Describe(); there && IsHere(*there)) return camera.path;
  const std::vector<CameraEntry> present = platform::ListCameras();
  auto found = std::ranges::find_if(present, [&](const CameraEntry& other) { return IsHere(other); });
  if (found == present.end())
    found = std::ranges::find_if(present, [&](const CameraEntry& other) {
      return other.name == camera.name && !std::ranges::count(portsOfEqualOnes, other.port);
    });
  if (found == present.end()) return {};
  camera = *found;
  // The camera may have a new port now, so the equal ones must be noted again relative to it.
  NoteEqualOnes();
  return camera.path;
}

bool FollowedCamera::IsHere(const CameraEntry& other) const {
  return other.port == camera.port && other.name == camera.name;
}

void FollowedCamera::NoteEqualOnes() {
  portsOfEqualOnes.clear();
  for (const CameraEntry& other : platform::ListCameras())
    if (other.name == camera.name && other.port != camera.port) portsOfEqualOnes.push_back(other.port);
}

} // namespace orva
