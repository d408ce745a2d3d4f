/*
 * Questions cameras and sets them through ioctl calls, which all go through Ask. A constructor
 * joins the opening that is kept for its path, and the destructor leaves it; the last user closes
 * the file. ListCameras makes a short-lived object for each device number and keeps what Describe
 * accepts. Modes walks the layouts, AddSizes the sizes of a layout and AddRates the rates of a
 * size, all appending to one list. Range, Get and Set first look a control up in one table.
 */
#include "platform/camera.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <map>
#include <utility>

#include <fcntl.h>
#include <linux/videodev2.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace orva::platform {
namespace {

constexpr double UsualRate = 30;

struct ControlIds {
  CameraControl control;
  uint32_t value;
  uint32_t automatic = 0; // the switch that goes with it
  int32_t manual = 0;     // its position for "off"
  int32_t on[2] = {1, 1}; // and those for "on"; cameras have one of them
};
// A row without a switch keeps `automatic` at 0, which Get and Set take for a control that is
// manual only. Exposure is a menu and not an on/off switch, so it states its own positions.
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

// The result of the search is used unchecked, so every CameraControl must have a row in
// controlIds.
const ControlIds& IdsOf(CameraControl control) { return *std::ranges::find(controlIds, control, &ControlIds::control); }

template <size_t size>
std::string Text(const uint8_t (&field)[size]) {
  const char* text = reinterpret_cast<const char*>(field);
  return {text, strnlen(text, size)};
}

std::string PathOf(int number) { return "/dev/video" + std::to_string(number); }

// A device without a list of its sizes has more than anybody could choose from.
constexpr std::pair<uint32_t, uint32_t> usualSizes[] = {
    {320, 240},  {352, 288},  {640, 360},   {640, 480},   {720, 480},   {720, 576},   {800, 600},   {960, 540},
    {1024, 768}, {1280, 720}, {1280, 1024}, {1600, 1200}, {1920, 1080}, {1920, 1200}, {2560, 1440}, {3840, 2160}};
constexpr double usualRates[] = {5, 10, 15, 20, 24, 25, 30, 50, 60, 120};

// The second node of a USB camera, which carries only metadata, has the capabilities of the whole too.
uint32_t AbilitiesOf(const v4l2_capability& device) {
  // device_caps is valid only when the driver sets this flag; otherwise the capabilities of the
  // whole must do.
  return device.capabilities & V4L2_CAP_DEVICE_CAPS ? device.device_caps : device.capabilities;
}

// An interval is seconds per frame, so 1001/30000 gives 29.97 frames per second. A zero numerator
// gives 0, which is never listed as a rate.
double RateOf(const v4l2_fract& interval) {
  return interval.numerator ? double(interval.denominator) / interval.numerator : 0;
}

} // namespace

// The kernel numbers cameras as they answer at its start. So equal ones are ordered by their ports, which stay.
std::vector<CameraEntry> ListCameras() {
  std::vector<CameraEntry> cameras;
  for (int number = 0; number < MostCameras; ++number)
    if (const auto entry = Camera(PathOf(number)).Describe()) cameras.push_back(*entry);
  std::vector<CameraEntry> byPort = cameras;
  std::ranges::stable_sort(byPort, {}, &CameraEntry::port);
  // Each place keeps its name and takes the next entry of that name by port. A on port 3, B on
  // port 1 and A on port 2 become A on 2, B on 1 and A on 3. Erasing keeps an entry from being
  // used twice. The search always succeeds, as both lists begin with the same names.
  for (CameraEntry& camera : cameras) {
    const auto next = std::ranges::find(byPort, camera.name, &CameraEntry::name);
    camera = *next;
    byPort.erase(next);
  }
  return cameras;
}

bool IsCameraForbidden() {
  for (int number = 0; number < MostCameras; ++number)
    if (access(PathOf(number).c_str(), R_OK | W_OK) && errno == EACCES) return true;
  return false;
}

// ---- Openings

Camera::Opening& Camera::OpeningOf(const std::string& path) {
  struct Openings {
    std::mutex lock; // guards the map, but not what it holds
    std::map<std::string, Opening> byPath;
  };
  // Never destroyed, so cameras that live on while the process exits still have their locks.
  // Entries of a map don't move, so the references returned stay valid as it grows.
  static Openings& openings = *new Openings;
  const std::lock_guard guard(openings.lock);
  return openings.byPath[path];
}

Camera::Camera(const std::string& path) : path(path), opening(OpeningOf(path)) {
  const std::lock_guard guard(opening.lock);
  ++opening.users;
  // A failed open leaves -1, so the next object for this path tries again, while this one stays
  // closed.
  if (opening.file < 0) opening.file = open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
  file = opening.file;
}

Camera::~Camera() {
  const std::lock_guard guard(opening.lock);
  if (--opening.users == 0 && opening.file >= 0) close(std::exchange(opening.file, -1));
}

bool Camera::Ask(unsigned long request, void* argument) const {
  if (file < 0) return false;
  int result;
  do result = ioctl(file, request, argument);
  while (result < 0 && errno == EINTR);
  return result >= 0;
}

std::unique_lock<std::mutex> Camera::TryToCapture() const { return {opening.capture, std::try_to_lock}; }

bool Camera::IsInUse() const {
  // Holding the lock keeps other threads of this process from capturing while the trial buffer
  // below exists.
  const auto capture = TryToCapture();
  if (!capture) return true;
  v4l2_requestbuffers buffers = {};
  buffers.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  buffers.memory = V4L2_MEMORY_MMAP;
  buffers.count = 1;
  // A queue that another opening owns answers EBUSY. Other errors don't count as use.
  if (!Ask(VIDIOC_REQBUFS, &buffers)) return errno == EBUSY;
  // A count of 0 gives the buffer back; otherwise this opening would itself keep the queue busy
  // for others.
  buffers.count = 0;
  Ask(VIDIOC_REQBUFS, &buffers);
  return false;
}

// ---- Modes

// Where the media controller is in charge, as with the bare sensors of some laptops, nothing comes before another
// program has connected the parts.
std::optional<CameraEntry> Camera::Describe() const {
  v4l2_capability device = {};
  if (!Ask(VIDIOC_QUERYCAP, &device)) return std::nullopt;
  const uint32_t can = AbilitiesOf(device);
  if (!(can & V4L2_CAP_VIDEO_CAPTURE) || !(can & V4L2_CAP_STREAMING) || can & V4L2_CAP_IO_MC) return std::nullopt;
  return CameraEntry{path, Text(device.card), Text(device.bus_info), Text(device.driver)};
}

std::vector<CameraMode> Camera::Modes(const CameraMode& wanted) const {
  std::vector<CameraMode> modes;
  v4l2_fmtdesc layout = {};
  for (layout.type = V4L2_BUF_TYPE_VIDEO_CAPTURE; Ask(VIDIOC_ENUM_FMT, &layout); ++layout.index)
    AddSizes(wanted, layout.pixelformat, modes);
  return modes;
}

void Camera::AddSizes(const CameraMode& wanted, uint32_t fourCc, std::vector<CameraMode>& modes) const {
  std::vector<std::pair<uint32_t, uint32_t>> sizes;
  v4l2_frmsizeenum listed = {};
  listed.pixel_format = fourCc;
  // A driver that states a range of sizes instead of single ones leaves the list empty, and the
  // usual sizes are tried below.
  for (; Ask(VIDIOC_ENUM_FRAMESIZES, &listed) && listed.type == V4L2_FRMSIZE_TYPE_DISCRETE; ++listed.index)
    sizes.emplace_back(listed.discrete.width, listed.discrete.height);
  const auto tryOut = [&](uint32_t width, uint32_t height) {
    v4l2_format format = {};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    format.fmt.pix.pixelformat = fourCc;
    format.fmt.pix.width = width;
    format.fmt.pix.height = height;
    format.fmt.pix.field = V4L2_FIELD_INTERLACED;
    // The driver answers with what it would really use, without changing the device. That may be
    // another layout, or a size that an earlier try has already given.
    if (!Ask(VIDIOC_TRY_FMT, &format) || format.fmt.pix.pixelformat != fourCc) return;
    const std::pair size(format.fmt.pix.width, format.fmt.pix.height);
    if (!std::ranges::count(sizes, size)) sizes.push_back(size);
  };
  if (sizes.empty()) {
    for (const auto& [width, height] : usualSizes) tryOut(width, height);
    if (wanted.width) tryOut(wanted.width, wanted.height);
  }
  for (const auto& [width, height] : sizes) AddRates({fourCc, width, height}, modes);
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
    // The shortest interval is the highest rate. From 1/60 to 1/10 second, this adds 15, 20, 24,
    // 25, 30 and 50, then 60, but not 10. One such answer covers the whole range, so the loop
    // ends.
    const double highest = RateOf(rate.stepwise.min), lowest = RateOf(rate.stepwise.max);
    for (const double usual : usualRates)
      if (usual > lowest && usual < highest) add(usual);
    add(highest);
    break;
  }
  // FrameRate is always above 0, so a size without listed rates still yields one mode.
  if (modes.size() == before) add(FrameRate());
}

double Camera::FrameRate() const {
  v4l2_streamparm parameters = {};
  parameters.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  const bool isKnown = Ask(VIDIOC_G_PARM, &parameters) && RateOf(parameters.parm.capture.timeperframe) > 0;
  return isKnown ? RateOf(parameters.parm.capture.timeperframe) : UsualRate;
}

// ---- Controls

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
  // The two positions are tried in turn: for exposure, aperture priority first, then fully
  // automatic. Without a switch this fails.
  if (value.isAutomatic) return ids.automatic && (Write(ids.automatic, ids.on[0]) || Write(ids.automatic, ids.on[1]));
  // The switch goes first, because drivers may refuse a number while the automatic is on.
  if (ids.automatic) Write(ids.automatic, ids.manual); // a camera without the switch is manual anyway
  return Write(ids.value, value.value);
}

} // namespace orva::platform
