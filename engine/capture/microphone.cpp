// A USB camera and its microphone are two devices for the system, which have the USB device in common.
#include "engine/capture/capture.h"
#include "engine/output/alsa.h"
#include "platform/camera.h"

#include <filesystem>

namespace orva {
namespace {

// ALSA has several names for each card, such as "hw:CARD=C920,DEV=0". The result is the card as the kernel names it.
std::string NodeOf(const std::string& alsaName) {
  constexpr std::string_view Key = "CARD=";
  const size_t start = alsaName.find(Key);
  if (start == std::string::npos) return {};
  const std::string card = alsaName.substr(start + Key.size());
  std::error_code error;
  return std::filesystem::read_symlink("/proc/asound/" + card.substr(0, card.find(',')), error).string();
}

} // namespace

std::optional<std::string> MicrophoneOf(const std::string& cameraPath, const std::string& before) {
  const std::string device =
      platform::UsbDeviceOf("video4linux", std::filesystem::path(cameraPath).filename().string());
  std::optional<std::string> found;
  if (device.empty()) return found;
  const auto isFound = [&](const std::string& id) {
    const std::string node = NodeOf(id);
    return !node.empty() && platform::UsbDeviceOf("sound", node) == device;
  };
  if (isFound(before)) return before; // without the list, which takes long enough to make the audio late
  for (const sound::Device& microphone : alsa::ListDevices(sound::Direction::Capture)) {
    if (!isFound(microphone.id)) continue;
    // This is the one that converts and that several programs can share.
    if (!found || microphone.id.starts_with("sysdefault:")) found = microphone.id;
  }
  return found;
}

} // namespace orva
