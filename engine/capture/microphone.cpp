// A camera or a TV card and its sound are two devices for the system, which have a USB device or a PCI slot in common.
#include "engine/capture/capture.h"
#include "engine/output/alsa.h"

#include <filesystem>
#include <fstream>

namespace orva {
namespace {

namespace fs = std::filesystem;

// The kernel's directory for what is plugged in. The node is one such as "video0" of the class "video4linux", or
// "card1" of "sound". Empty: it is part of the machine.
std::string PlaceOf(const std::string& deviceClass, const std::string& node) {
  std::error_code error;
  fs::path place = fs::canonical("/sys/class/" + deviceClass + "/" + node + "/device", error);
  for (; !error && place.has_relative_path(); place = place.parent_path()) {
    std::error_code none;
    if (fs::exists(place / "idVendor", none)) return place;
    // Some cards have one function for each, such as "0000:05:00.0" and "0000:05:00.1".
    if (fs::read_symlink(place / "subsystem", none).filename() == "pci") return place.replace_extension();
  }
  return {};
}

std::string NumberOnItsCard(const std::string& camera) {
  std::string number = "0";
  std::ifstream("/sys/class/video4linux/" + camera + "/index") >> number;
  return number;
}

} // namespace

std::optional<std::string> MicrophoneOf(const std::string& cameraPath, const std::string& before) {
  const std::string camera = fs::path(cameraPath).filename(), place = PlaceOf("video4linux", camera);
  const auto isHere = [&](const std::string& card) {
    return !card.empty() && !place.empty() && PlaceOf("sound", "card" + card) == place;
  };
  // without the list, which takes long enough to make the audio late
  if (isHere(alsa::CardOf(before))) return before;
  std::optional<std::string> found;
  for (const sound::Device& microphone : sound::ListDevices(sound::Direction::Capture)) {
    if (!isHere(microphone.card) || sound::IsMonitor(microphone.id)) continue;
    // Cards for several cameras have an input for each, in the same order. Sound servers know only the first.
    if (alsa::InputCount(microphone.card) > 1)
      return "hw:CARD=" + microphone.card + ",DEV=0,SUBDEV=" + NumberOnItsCard(camera);
    // A sound server needs a moment to take a new device, and couldn't any more once it is opened directly.
    if (sound::IsShared(before) && !sound::IsShared(microphone.id)) continue;
    // ALSA has several names for each. This is the one that converts and that several programs can share.
    if (!found || microphone.id.starts_with("sysdefault:")) found = microphone.id;
  }
  return found;
}

} // namespace orva
