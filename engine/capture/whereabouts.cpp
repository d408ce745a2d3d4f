/*
 * Looks for a camera by port and name together, then by name alone at ports that no twin is known
 * to hold. `Path` keeps the lock over the search and the update; the private methods rely on that.
 */
#include "engine/capture/whereabouts.h"

#include <algorithm>

namespace orva {

using platform::CameraEntry;

std::string Whereabouts::Path() {
  const std::lock_guard guard(lock);
  // A path can pass to another device, so port and name are checked first.
  if (const auto there = platform::Camera(camera.path).Describe(); there && IsHere(*there)) return camera.path;
  const std::vector<CameraEntry> present = platform::ListCameras();
  auto found = std::ranges::find_if(present, [&](const CameraEntry& other) { return IsHere(other); });
  if (found == present.end())
    found = std::ranges::find_if(present, [&](const CameraEntry& other) {
      return other.name == camera.name && !std::ranges::count(twinPorts, other.port);
    });
  // Port and twins stay as they were, for the next call to search by.
  if (found == present.end()) return {};
  camera = *found;
  NoteTwins();
  return camera.path;
}

bool Whereabouts::IsHere(const CameraEntry& other) const {
  return other.port == camera.port && other.name == camera.name;
}

void Whereabouts::NoteTwins() {
  twinPorts.clear();
  for (const CameraEntry& other : platform::ListCameras())
    if (other.name == camera.name && other.port != camera.port) twinPorts.push_back(other.port);
}

} // namespace orva
