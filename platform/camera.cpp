#include "platform/camera.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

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

std::string PathOf(int number) { return "/dev/video" + std::to_string(number); }

// A range has more sizes than anybody could choose from.
constexpr std::pair<uint32_t, uint32_t> usualSizes[] = {
    {320, 240},  {352, 288},  {640, 360},   {640, 480},   {720, 480},   {720, 576},   {800, 600},   {960, 540},
    {1024, 768}, {1280, 720}, {1280, 1024}, {1600, 1200}, {1920, 1080}, {1920, 1200}, {2560, 1440}, {3840, 2160}};
constexpr double usualRates[] = {5, 10, 15, 20, 24, 25, 30, 50, 60, 120};

bool IsInRange(uint32_t value, uint32_t low, uint32_t high, uint32_t step) {
  return value >= low && value <= high && (value - low) % std::max(step, 1u) == 0;
}

bool Holds(const v4l2_frmsize_stepwise& range, uint32_t width, uint32_t height) {
  return IsInRange(width, range.min_width, range.max_width, range.step_width) &&
         IsInRange(height, range.min_height, range.max_height, range.step_height);
}

// The second node of a USB camera, which carries only metadata, has the capabilities of the whole too.
uint32_t AbilitiesOf(const v4l2_capability& device) {
  return device.capabilities & V4L2_CAP_DEVICE_CAPS ? device.device_caps : device.capabilities;
}

double RateOf(const v4l2_fract& interval) {
  return interval.numerator ? double(interval.denominator) / interval.numerator : 0;
}

} // namespace

std::vector<CameraEntry> ListCameras() {
  std::vector<CameraEntry> cameras;
  for (int number = 0; number < MostDevices; ++number)
    if (const auto entry = Camera(PathOf(number)).Describe()) cameras.push_back(*entry);
  return cameras;
}

bool IsCameraForbidden() {
  for (int number = 0; number < MostDevices; ++number)
    if (access(PathOf(number).c_str(), R_OK | W_OK) && errno == EACCES) return true;
  return false;
}

std::string UsbDeviceOf(const std::string& deviceClass, const std::string& node) {
  std::error_code error;
  auto place = std::filesystem::canonical("/sys/class/" + deviceClass + "/" + node + "/device", error);
  while (!error && place.has_relative_path() && !std::filesystem::exists(place / "idVendor", error))
    place = place.parent_path();
  return error || !place.has_relative_path() ? "" : place.string();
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

uint32_t Camera::BufferType() const {
  v4l2_capability device = {};
  const bool isMultiPlanar = Ask(VIDIOC_QUERYCAP, &device) && !(AbilitiesOf(device) & V4L2_CAP_VIDEO_CAPTURE);
  return isMultiPlanar ? V4L2_BUF_TYPE_VIDEO_CAPTURE_MPLANE : V4L2_BUF_TYPE_VIDEO_CAPTURE;
}

std::optional<CameraEntry> Camera::Describe() const {
  constexpr uint32_t Captures = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_VIDEO_CAPTURE_MPLANE;
  v4l2_capability device = {};
  if (!Ask(VIDIOC_QUERYCAP, &device)) return std::nullopt;
  const uint32_t can = AbilitiesOf(device);
  if (!(can & Captures) || !(can & V4L2_CAP_STREAMING)) return std::nullopt;
  return CameraEntry{path, Text(device.card), Text(device.bus_info), Text(device.driver)};
}

std::vector<CameraMode> Camera::Modes(const CameraMode& wanted) const {
  std::vector<CameraMode> modes;
  v4l2_fmtdesc layout = {};
  for (layout.type = BufferType(); Ask(VIDIOC_ENUM_FMT, &layout); ++layout.index)
    AddSizes(wanted, layout.pixelformat, modes);
  return modes;
}

void Camera::AddSizes(const CameraMode& wanted, uint32_t fourCc, std::vector<CameraMode>& modes) const {
  const size_t before = modes.size();
  v4l2_frmsizeenum size = {};
  for (size.pixel_format = fourCc; Ask(VIDIOC_ENUM_FRAMESIZES, &size); ++size.index) {
    if (size.type == V4L2_FRMSIZE_TYPE_DISCRETE) {
      AddRates({fourCc, size.discrete.width, size.discrete.height}, modes);
      continue;
    }
    const v4l2_frmsize_stepwise& range = size.stepwise;
    bool hasWanted = !Holds(range, wanted.width, wanted.height);
    for (const auto& [width, height] : usualSizes) {
      if (!Holds(range, width, height)) continue;
      AddRates({fourCc, width, height}, modes);
      hasWanted = hasWanted || (width == wanted.width && height == wanted.height);
    }
    if (!hasWanted) AddRates({fourCc, wanted.width, wanted.height}, modes);
    break; // There is only one range.
  }
  // A device without a list of sizes, such as a frame grabber, has the one that it is set to.
  v4l2_format current = {};
  current.type = BufferType(); // both kinds of format begin with the size
  if (modes.size() == before && Ask(VIDIOC_G_FMT, &current))
    AddRates({fourCc, current.fmt.pix.width, current.fmt.pix.height}, modes);
}

void Camera::AddRates(CameraMode mode, std::vector<CameraMode>& modes) const {
  const size_t before = modes.size();
  const auto add = [&](double rate) {
    mode.frameRate = rate;
    if (rate > 0) modes.push_back(mode);
  };
  v4l2_frmivalenum rate = {};
  rate.pixel_format = mode.fourCc, rate.width = mode.width, rate.height = mode.height;
  for (; Ask(VIDIOC_ENUM_FRAMEINTERVALS, &rate); ++rate.index) {
    if (rate.type == V4L2_FRMIVAL_TYPE_DISCRETE) {
      add(RateOf(rate.discrete));
      continue;
    }
    const double highest = RateOf(rate.stepwise.min), lowest = RateOf(rate.stepwise.max);
    for (const double usual : usualRates)
      if (usual > lowest && usual < highest) add(usual);
    add(highest);
    break;
  }
  if (modes.size() == before) add(UsualRate);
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
