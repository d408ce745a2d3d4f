// Lists and controls cameras and video cards as Video4Linux describes them: their names, modes, controls, inputs and
// signals.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace orva::platform {

inline constexpr char LoopbackDriver[] = "v4l2 loopback"; // Its cameras show what a program feeds them.
inline constexpr int MostCameras = 256;                   // of the kernel. Users give high numbers to virtual ones.

struct CameraEntry {
  std::string path, name;
  std::string port; // stays the same when the camera is plugged in there again, while its path may not
  std::string driver;
};
std::vector<CameraEntry> ListCameras();
bool IsCameraForbidden(); // There is one that this user may not open.

struct CameraMode {
  uint32_t fourCc = 0; // as Video4Linux names the layout: "YUYV", "MJPG"
  uint32_t width = 0, height = 0;
  double frameRate = 0;
};

// What comes in through the selected input. The rate of an interlaced signal counts fields, and its height both.
struct VideoSignal {
  bool isOn = true;
  uint32_t width = 0, height = 0; // 0 for a camera, which has no signal to measure
  bool isInterlaced = false;
  double rate = 0;
};
enum class Television { Automatic, SixtyHertz, FiftyHertz }; // the standard that an analog input is to have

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

// An open camera. Every call fails for one that has gone and for a control that it lacks. Any thread may use it.
//
// All objects for one camera share one opening. Some drivers refuse a second one, and others forget the format of a
// running capture when a second one ends.
class Camera {
 public:
  explicit Camera(const std::string& path);
  Camera(const Camera&) = delete;
  Camera& operator=(const Camera&) = delete;
  ~Camera();

  bool IsOpen() const { return file >= 0; }
  int File() const { return file; }
  bool Ask(unsigned long request, void* argument) const; // a call of Video4Linux; errno has the reason of a failure

  std::optional<CameraEntry> Describe() const; // none for a device that captures no frames
  // A device that has no list of its sizes gives those that it makes of the usual ones and of `wanted`.
  std::vector<CameraMode> Modes(const CameraMode& wanted = {}) const;
  double FrameRate() const; // that it is set to
  // One thread of the process captures at a time, and holds this meanwhile. The lock is empty if another has it.
  std::unique_lock<std::mutex> TryToCapture() const;
  bool IsInUse() const; // This process or another captures.

  uint32_t InputCount() const;
  bool SelectInput(uint32_t input) const;
  VideoSignal Signal(Television standard) const;
  void FollowSignal(Television standard) const; // sets the device to the standard or the timings that come in
  // Width and height of the whole picture as it is to be seen, where the pixels aren't square: in television. They are
  // proportions, below 65536.
  std::optional<std::pair<uint32_t, uint32_t>> Proportions() const;

  std::optional<ControlRange> Range(CameraControl control) const;
  std::optional<ControlValue> Get(CameraControl control) const;
  bool Set(CameraControl control, ControlValue value) const; // the number is not used for an automatic control
  // These take any control of the driver, by the number that Video4Linux has for it.
  static constexpr uint32_t LowestControl = 0x980000;
  std::optional<int32_t> Read(uint32_t id) const;
  bool Write(uint32_t id, int32_t value) const;

 private:
  struct Opening {
    std::mutex lock; // guards the next two
    int users = 0, file = -1;
    std::mutex capture;
  };
  static Opening& OpeningOf(const std::string& path);
  void AddSizes(const CameraMode& wanted, uint32_t fourCc, std::vector<CameraMode>& modes) const;
  void AddRates(CameraMode mode, std::vector<CameraMode>& modes) const;

  const std::string path;
  Opening& opening;
  int file;
};

} // namespace orva::platform
