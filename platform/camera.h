// Lists and controls cameras as Video4Linux describes them, with their names, modes and controls. The frames come
// through libavdevice.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace orva::platform {

struct CameraEntry {
  std::string path, name;
  std::string port; // stays the same when the camera is plugged in again, while its path may not
};
std::vector<CameraEntry> ListCameras();

struct CameraMode {
  uint32_t fourCc = 0; // as Video4Linux names the layout: "YUYV", "MJPG"
  uint32_t width = 0, height = 0;
  double frameRate = 0;
};

enum class CameraControl {
  Brightness,
  Contrast,
  Hue,
  Saturation,
  Sharpness,
  Gamma,
  WhiteBalance,
  Backlight,
  Gain,
  PowerLine,
  Pan,
  Tilt,
  Zoom,
  Exposure,
  Iris,
  Focus
};
struct ControlRange {
  int32_t low, high, standard;
};
struct ControlValue {
  int32_t value;
  bool isAutomatic;
};

// An open camera may stream through another opening meanwhile. Every call fails for a camera that has gone and for a
// control that it lacks. Any thread may use it.
class Camera {
 public:
  explicit Camera(const std::string& path);
  Camera(const Camera&) = delete;
  Camera& operator=(const Camera&) = delete;
  ~Camera();

  std::optional<CameraEntry> Describe() const; // none for a device that captures no frames
  std::vector<CameraMode> Modes() const;
  std::optional<ControlRange> Range(CameraControl control) const;
  std::optional<ControlValue> Get(CameraControl control) const;
  bool Set(CameraControl control, ControlValue value) const; // the number is not used for an automatic control

 private:
  bool Ask(unsigned long request, void* argument) const;
  void AddRates(CameraMode mode, std::vector<CameraMode>& modes) const;
  std::optional<int32_t> Read(uint32_t id) const;
  bool Write(uint32_t id, int32_t value) const;

  const std::string path;
  const int file;
};

} // namespace orva::platform
