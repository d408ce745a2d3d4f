#include "platform/camera.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include <fcntl.h>
#include <linux/videodev2.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace orva::platform {
namespace {

constexpr int MostDevices = 64;
constexpr double UsualRate = 30;

struct ControlIds {
  CameraControl control;
  uint32_t value;
  uint32_t automatic = 0; // the switch that goes with it
  int32_t manual = 0;     // its position for "off"
  int32_t on[2] = {1, 1}; // and those for "on"; cameras have one of them
};
constexpr ControlIds controlIds[] = {
    {CameraControl::Brightness, V4L2_CID_BRIGHTNESS},
    {CameraControl::Contrast, V4L2_CID_CONTRAST},
    {CameraControl::Hue, V4L2_CID_HUE},
    {CameraControl::Saturation, V4L2_CID_SATURATION},
    {CameraControl::Sharpness, V4L2_CID_SHARPNESS},
    {CameraControl::Gamma, V4L2_CID_GAMMA},
    {CameraControl::WhiteBalance, V4L2_CID_WHITE_BALANCE_TEMPERATURE, V4L2_CID_AUTO_WHITE_BALANCE},
    {CameraControl::Backlight, V4L2_CID_BACKLIGHT_COMPENSATION},
    {CameraControl::Gain, V4L2_CID_GAIN, V4L2_CID_AUTOGAIN},
    {CameraControl::PowerLine, V4L2_CID_POWER_LINE_FREQUENCY},
    {CameraControl::Pan, V4L2_CID_PAN_ABSOLUTE},
    {CameraControl::Tilt, V4L2_CID_TILT_ABSOLUTE},
    {CameraControl::Zoom, V4L2_CID_ZOOM_ABSOLUTE},
    {CameraControl::Exposure,
     V4L2_CID_EXPOSURE_ABSOLUTE,
     V4L2_CID_EXPOSURE_AUTO,
     V4L2_EXPOSURE_MANUAL,
     {V4L2_EXPOSURE_APERTURE_PRIORITY, V4L2_EXPOSURE_AUTO}},
    {CameraControl::Iris, V4L2_CID_IRIS_ABSOLUTE},
    {CameraControl::Focus, V4L2_CID_FOCUS_ABSOLUTE, V4L2_CID_FOCUS_AUTO},
};

const ControlIds& IdsOf(CameraControl control) { return *std::ranges::find(controlIds, control, &ControlIds::control); }

template <size_t size>
std::string Text(const uint8_t (&field)[size]) {
  const char* text = reinterpret_cast<const char*>(field);
  return {text, strnlen(text, size)};
}

} // namespace

std::vector<CameraEntry> ListCameras() {
  std::vector<CameraEntry> cameras;
  for (int number = 0; number < MostDevices; ++number)
    if (const auto entry = Camera("/dev/video" + std::to_string(number)).Describe()) cameras.push_back(*entry);
  return cameras;
}

Camera::Camera(const std::string& path) : path(path), file(open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC)) {}

Camera::~Camera() {
  if (file >= 0) close(file);
}

bool Camera::Ask(unsigned long request, void* argument) const {
  if (file < 0) return false;
  int result;
  do result = ioctl(file, request, argument);
  while (result < 0 && errno == EINTR);
  return result >= 0;
}

std::optional<CameraEntry> Camera::Describe() const {
  v4l2_capability device = {};
  if (!Ask(VIDIOC_QUERYCAP, &device)) return std::nullopt;
  // The second node of a USB camera, which carries only metadata, has the capabilities of the whole too.
  const uint32_t can = device.capabilities & V4L2_CAP_DEVICE_CAPS ? device.device_caps : device.capabilities;
  if (!(can & V4L2_CAP_VIDEO_CAPTURE) || !(can & V4L2_CAP_STREAMING)) return std::nullopt;
  return CameraEntry{path, Text(device.card), Text(device.bus_info)};
}

std::vector<CameraMode> Camera::Modes() const {
  std::vector<CameraMode> modes;
  v4l2_fmtdesc layout = {};
  for (layout.type = V4L2_BUF_TYPE_VIDEO_CAPTURE; Ask(VIDIOC_ENUM_FMT, &layout); ++layout.index) {
    v4l2_frmsizeenum size = {};
    for (size.pixel_format = layout.pixelformat; Ask(VIDIOC_ENUM_FRAMESIZES, &size); ++size.index)
      if (size.type == V4L2_FRMSIZE_TYPE_DISCRETE)
        AddRates({layout.pixelformat, size.discrete.width, size.discrete.height}, modes);
  }
  // A device without a list of sizes, such as a frame grabber, has the one that it is set to.
  v4l2_format current = {};
  current.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  if (modes.empty() && Ask(VIDIOC_G_FMT, &current))
    AddRates({current.fmt.pix.pixelformat, current.fmt.pix.width, current.fmt.pix.height}, modes);
  return modes;
}

void Camera::AddRates(CameraMode mode, std::vector<CameraMode>& modes) const {
  const size_t before = modes.size();
  v4l2_frmivalenum rate = {};
  rate.pixel_format = mode.fourCc, rate.width = mode.width, rate.height = mode.height;
  for (; Ask(VIDIOC_ENUM_FRAMEINTERVALS, &rate); ++rate.index) {
    const v4l2_fract interval = rate.type == V4L2_FRMIVAL_TYPE_DISCRETE ? rate.discrete : rate.stepwise.min;
    if (!interval.numerator) continue;
    mode.frameRate = double(interval.denominator) / interval.numerator;
    modes.push_back(mode);
  }
  mode.frameRate = UsualRate;
  if (modes.size() == before) modes.push_back(mode);
}

std::optional<int32_t> Camera::Read(uint32_t id) const {
  v4l2_control control = {id, 0};
  return Ask(VIDIOC_G_CTRL, &control) ? std::optional(control.value) : std::nullopt;
}

bool Camera::Write(uint32_t id, int32_t value) const {
  v4l2_control control = {id, value};
  return Ask(VIDIOC_S_CTRL, &control);
}

std::optional<ControlRange> Camera::Range(CameraControl control) const {
  v4l2_queryctrl query = {};
  query.id = IdsOf(control).value;
  if (!Ask(VIDIOC_QUERYCTRL, &query) || query.flags & V4L2_CTRL_FLAG_DISABLED) return std::nullopt;
  return ControlRange{query.minimum, query.maximum, query.default_value};
}

std::optional<ControlValue> Camera::Get(CameraControl control) const {
  const ControlIds& ids = IdsOf(control);
  const auto value = Read(ids.value);
  if (!value) return std::nullopt;
  return ControlValue{*value, ids.automatic && Read(ids.automatic).value_or(ids.manual) != ids.manual};
}

bool Camera::Set(CameraControl control, ControlValue value) const {
  const ControlIds& ids = IdsOf(control);
  if (value.isAutomatic) return ids.automatic && (Write(ids.automatic, ids.on[0]) || Write(ids.automatic, ids.on[1]));
  if (ids.automatic) Write(ids.automatic, ids.manual); // a camera without the switch is manual anyway
  return Write(ids.value, value.value);
}

} // namespace orva::platform
