// These are the cameras of the machine. Any format can be set: the nearest mode of the camera is converted to it.
#include "platform/camera.h"

#include "companions/engine/capture/capture_clock.h"
#include "companions/engine/capture/machine_video.h"
#include "companions/log.h"

#include <tuple>

namespace orva {
namespace {

using platform::Camera;
using platform::CameraControl;
using platform::CameraEntry;

// ---- Modes

struct CameraLayout {
  uint32_t fourCc, colorSpace;
  const char* libavName;
};
// Searched in both directions: ReadModes goes from the driver's code to the color space,
// OpenDevice from the color space to the name for libavdevice. Each color space therefore stands
// here once.
constexpr CameraLayout cameraLayouts[] = {
    {FourCc("YUYV"), color::Yuy2, "yuyv422"}, {FourCc("UYVY"), color::Uyvy, "uyvy422"},
    {FourCc("NV12"), color::Nv12, "nv12"},    {FourCc("YU12"), color::I420, "yuv420p"},
    {FourCc("BGR3"), color::Bgr24, "bgr24"},  {FourCc("RGB3"), color::Rgb24, "rgb24"},
    {FourCc("GREY"), color::Y800, "gray"},    {FourCc("MJPG"), color::Mjpg, "mjpeg"},
};

// Leaves out modes whose layout is not in the table or that IsCaptureFormat refuses. The result
// can be empty, which Open checks before it chooses a format.
std::vector<FrameFormat> ReadModes(const Camera& camera) {
  std::vector<FrameFormat> modes;
  for (const platform::CameraMode& mode : camera.Modes()) {
    const auto layout = std::ranges::find(cameraLayouts, mode.fourCc, &CameraLayout::fourCc);
    if (layout == std::end(cameraLayouts)) continue;
    const FrameFormat format = {layout->colorSpace, mode.width, mode.height, mode.frameRate};
    if (IsCaptureFormat(format)) modes.push_back(format);
  }
  return modes;
}

constexpr double RateTolerance = 1.01; // 29.97 is asked for as 30

// The size counts first, then a rate that is high enough, then the least work.
FrameFormat NearestMode(const std::vector<FrameFormat>& modes, const FrameFormat& wanted) {
  // The list must not be empty. Tuples are compared from left to right and false comes before
  // true, so a later item counts only when all earlier ones are equal.
  return std::ranges::min(modes, {}, [&](const FrameFormat& mode) {
    // A mode that is too small in either direction loses to any that is large enough. For 1280 x
    // 720, 1920 x 1080 wins over 640 x 480, although the latter is nearer in pixels.
    const bool isSmaller = mode.width < wanted.width || mode.height < wanted.height;
    const int64_t morePixels = int64_t(mode.width) * mode.height - int64_t(wanted.width) * wanted.height;
    // For a wanted 30, a mode of 29.97 counts as 30.27 and misses nothing, while one of 25 counts
    // as 25.25 and misses 4.75.
    const double missingRate = std::max(0.0, wanted.frameRate - mode.frameRate * RateTolerance);
    // Among equals the wanted layout is preferred, then one that needs no JPEG decoding, then the
    // lowest rate that suffices.
    return std::tuple(isSmaller, std::abs(morePixels), missingRate, mode.colorSpace != wanted.colorSpace,
                      mode.colorSpace == color::Mjpg, mode.frameRate);
  });
}

// A host that asks for nothing gets the largest fluent frame up to 1920 x 1080, in a layout that all consumers know.
FrameFormat StartFormat(const std::vector<FrameFormat>& modes) {
  constexpr double FluentRate = 24, UsualRate = 30;
  constexpr int64_t UsualPixels = 1920 * 1080;
  // Fluency comes before size: 1280 x 720 at 30 wins over 1920 x 1080 at 5. This list must not be
  // empty either.
  FrameFormat format = std::ranges::min(modes, {}, [](const FrameFormat& mode) {
    const int64_t pixels = int64_t(mode.width) * mode.height;
    const bool isJerky = mode.frameRate<FluentRate, isTooLarge = pixels> UsualPixels;
    return std::tuple(isJerky, isTooLarge, std::abs(pixels - UsualPixels), std::abs(mode.frameRate - UsualRate),
                      mode.colorSpace == color::Mjpg);
  });
  if (format.colorSpace != color::Yuy2 && format.colorSpace != color::Nv12) format.colorSpace = color::Yv12;
  // Layouts with halved chroma need even sizes. Rounding down, such as 641 to 640, keeps the
  // camera's mode large enough for NearestMode.
  format.width &= ~1u;
  format.height &= ~1u;
  return format;
}

// ---- Finding a camera

// The index counts the cameras whose names hold the text.
std::optional<CameraEntry> FindCamera(const std::string& name, uint32_t index) {
  std::vector<CameraEntry> cameras = platform::ListCameras();
  if (name != capture_device::AnyCamera) {
    // If one camera has exactly this name, only exact matches stay. "Cam" then doesn't count "Cam
    // 2", which otherwise would shift the index.
    const bool isWholeName = std::ranges::count(cameras, name, &CameraEntry::name);
    std::erase_if(cameras, [&](const CameraEntry& camera) {
      return isWholeName ? camera.name != name : camera.name.find(name) == std::string::npos;
    });
  }
  return index < cameras.size() ? std::optional(cameras[index]) : std::nullopt;
}

// This is where the camera is now; it is empty while the camera is unplugged.
std::string PathOf(const CameraEntry& camera) {
  // Port and name together identify a camera, because its path can change when it is plugged in
  // again.
  const auto isSame = [&](const CameraEntry& other) { return other.port == camera.port && other.name == camera.name; };
  // The known path is tried first; the cameras are listed only if another one, or none, is there
  // now.
  if (const auto there = Camera(camera.path).Describe(); there && isSame(*there)) return camera.path;
  for (const CameraEntry& other : platform::ListCameras())
    if (isSame(other)) return other.path;
  return {};
}

// ---- Frames

class CameraSource : public MachineVideoSource {
 public:
  CameraSource(const FrameFormat& format, const FrameFormat& mode, CameraEntry camera)
      : MachineVideoSource(format), mode(mode), camera(std::move(camera)) {}

 private:
  bool OpenDevice() override {
    // Looked up at each opening, so a camera that has come back under another path is found.
    const std::string path = PathOf(camera);
    // The result is used unchecked: the mode has to come from ReadModes, which takes color spaces
    // from this table only.
    const char* layout = std::ranges::find(cameraLayouts, mode.colorSpace, &CameraLayout::colorSpace)->libavName;
    const std::string size = std::to_string(mode.width) + "x" + std::to_string(mode.height);
    // Given in thousandths, so that 29.97 becomes 29970/1000 and is not rounded to 30.
    const std::string rate = std::to_string(std::lround(mode.frameRate * 1000)) + "/1000";
    return !path.empty() &&
           device.Open("video4linux2", path, {{"input_format", layout}, {"video_size", size}, {"framerate", rate}});
  }

  // Null means that no frame has come or that the frame is not due.
  const AVFrame* ReadFrame(StopSignal& stop, double* time) override {
    constexpr auto PollPause = std::chrono::milliseconds(2);
    const AVFrame* frame = device.Read();
    if (!frame) {
      stop.Sleep(PollPause);
      return nullptr;
    }
    *time = Stamp(*frame);
    return IsDue(*time) ? frame : nullptr;
  }

  // The driver's timestamp (microseconds) is free of our delays and follows a camera that slows down in the dark. It is
  // re-anchored to the run's clock when the two drift apart.
  double Stamp(const AVFrame& frame) {
    constexpr double FurthestApart = 2, LeastStep = 0.001;
    const double now = clock.Now(), stamp = double(frame.pts) / 1e6;
    // If the first stamp is 5000 s when the clock shows 0.2, the offset is -4999.8, and a stamp of
    // 5000.04 gives 0.24. Should the clock show 3 by then, they are 2.76 apart and the offset is
    // set anew.
    if (!offset || std::abs(stamp + *offset - now) > FurthestApart) offset = now - stamp;
    // Times rise by at least a millisecond, even when a new offset would take them back.
    return lastTime = std::max(stamp + *offset, lastTime + LeastStep);
  }

  // Of a mode that is faster than the format only some frames go on.
  bool IsDue(double time) {
    if (mode.frameRate <= format.frameRate * RateTolerance) return true;
    // Half a frame of the mode is allowed for, so that a frame slightly early is not dropped in
    // favour of the next.
    if (time + 0.5 / mode.frameRate < due) return false;
    // From 30 to 10 frames per second, a frame at 0 makes 0.1 the next due time; those at 0.033
    // and 0.067 are dropped. After a gap the due time is pulled up to one mode frame before the
    // present one, otherwise a burst of frames would pass to catch up.
    due = std::max(due, time - 1 / mode.frameRate) + 1 / format.frameRate;
    return true;
  }

  const FrameFormat mode;
  const CameraEntry camera;
  const RunClock clock;
  // Seconds from the driver's time to the run's clock; empty until the first frame.
  std::optional<double> offset;
  double lastTime = 0, due = 0;
};

// ---- Controls

struct NumberedControl {
  ControlGroup group;
  uint32_t property;
  CameraControl control;
};
// The numbers have gaps, such as 6 in ProcAmp and 2 in Camera. A number without an entry leaves a
// Control without a range, so that Get and Set fail.
constexpr NumberedControl numberedControls[] = {
    {ControlGroup::ProcAmp, 0, CameraControl::Brightness},   {ControlGroup::ProcAmp, 1, CameraControl::Contrast},
    {ControlGroup::ProcAmp, 2, CameraControl::Hue},          {ControlGroup::ProcAmp, 3, CameraControl::Saturation},
    {ControlGroup::ProcAmp, 4, CameraControl::Sharpness},    {ControlGroup::ProcAmp, 5, CameraControl::Gamma},
    {ControlGroup::ProcAmp, 7, CameraControl::WhiteBalance}, {ControlGroup::ProcAmp, 8, CameraControl::Backlight},
    {ControlGroup::ProcAmp, 9, CameraControl::Gain},         {ControlGroup::ProcAmp, 13, CameraControl::PowerLine},
    {ControlGroup::Camera, 0, CameraControl::Pan},           {ControlGroup::Camera, 1, CameraControl::Tilt},
    {ControlGroup::Camera, 3, CameraControl::Zoom},          {ControlGroup::Camera, 4, CameraControl::Exposure},
    {ControlGroup::Camera, 5, CameraControl::Iris},          {ControlGroup::Camera, 6, CameraControl::Focus},
};

// This is one control of an open camera in the library's numbers. The five picture adjustments are 0..255 whatever the
// camera counts in, with its standard value at 128; all others are the camera's own.
class Control {
 public:
  Control(const CameraEntry& entry, ControlGroup group, uint32_t property)
      : camera(PathOf(entry)), isPictureValue(group == ControlGroup::ProcAmp && property < PictureControls::Count) {
    // Without a match `control` keeps its default value, which is not used because `range` stays
    // empty.
    for (const NumberedControl& known : numberedControls) {
      if (known.group != group || known.property != property) continue;
      control = known.control;
      range = camera.Range(control);
    }
  }

  // The picture range is reported only if the camera has the control.
  std::optional<platform::ControlRange> Range() const { return range && isPictureValue ? PictureRange : range; }
  std::optional<platform::ControlValue> Get() const {
    auto now = range ? camera.Get(control) : std::nullopt;
    if (now && isPictureValue) now->value = Rescale(now->value, *range, PictureRange);
    return now;
  }
  // Converts in the opposite direction to Get; whether the control is automatic passes through
  // unchanged in both.
  bool Set(platform::ControlValue wanted) const {
    if (range && isPictureValue) wanted.value = Rescale(wanted.value, PictureRange, *range);
    return range && camera.Set(control, wanted);
  }

 private:
  static constexpr platform::ControlRange PictureRange = {0, PictureControls::Highest, PictureControls::Neutral};

  // Each side of the standard value is scaled on its own, so that standard always meets standard.
  // With a camera range of -10 to 30 around 0, 15 is half of the upper side and becomes 192, and
  // -5 is half of the lower side and becomes 64.
  static int32_t Rescale(int32_t value, platform::ControlRange from, platform::ControlRange to) {
    const bool isAbove = value > from.standard;
    const double fromSpan = double(isAbove ? from.high : from.low) - from.standard;
    const double toSpan = double(isAbove ? to.high : to.low) - to.standard;
    // Values beyond the range end at its limit. A side without any width gives the standard value
    // instead of a division by zero.
    const double share = fromSpan == 0 ? 0 : std::min(1.0, (double(value) - from.standard) / fromSpan);
    return int32_t(std::lround(to.standard + share * toSpan));
  }

  const Camera camera;
  const bool isPictureValue;
  CameraControl control = {};
  std::optional<platform::ControlRange> range; // none: the camera lacks it
};

// ---- Component

class CameraCapture : public MachineVideoCapture {
 public:
  CameraCapture(std::string_view name, uint32_t index, const CapturePin& pin)
      : MachineVideoCapture(pin), name(name), index(index) {}

  bool Open() override {
    const auto found = FindCamera(name, index);
    if (found) {
      camera = *found;
      modes = ReadModes(Camera(camera.path));
    }
    // No camera and a camera without usable modes both leave the list empty here; the log tells
    // them apart.
    if (!modes.empty()) return SetFormat(StartFormat(modes));
    CompanionLog("Capture( %s, %u ) FAIL!! %s", name.c_str(), index, found ? "NO KNOWN FORMAT" : "NO SUCH CAMERA");
    return false;
  }

  // Without `flag` the automatic state is marked in the value itself, with it the value stays
  // plain. The Control is made for this one call, so it finds the camera where it is now.
  bool GetControl(ControlGroup group, uint32_t property, uint32_t* value, uint32_t* flag) override {
    const auto now = Control(camera, group, property).Get();
    if (!now) return false;
    *value = uint32_t(now->value) | (now->isAutomatic && !flag ? AutomaticControl : 0);
    if (flag) *flag = now->isAutomatic;
    return true;
  }
  bool SetControl(ControlGroup group, uint32_t property, uint32_t value, uint32_t flag) override {
    // For ProcAmp the mark is read from the value and `flag` is ignored; for the other group
    // `flag` alone decides.
    const bool isAutomatic = group == ControlGroup::ProcAmp ? value & AutomaticControl : flag;
    return Control(camera, group, property).Set({int32_t(value), isAutomatic});
  }
  bool GetControlRange(ControlGroup group, uint32_t property, uint32_t* low, uint32_t* high,
                       uint32_t* standard) override {
    const auto range = Control(camera, group, property).Range();
    // On failure the three outputs stay untouched.
    if (!range) return false;
    *low = uint32_t(range->low);
    *high = uint32_t(range->high);
    *standard = uint32_t(range->standard);
    return true;
  }

 private:
  // A camera counts as giving a signal as long as it is plugged in, whether or not frames arrive.
  bool HasSignal() override { return !PathOf(camera).empty(); }
  std::vector<FrameFormat> OutputFormats() override { return modes; }
  std::shared_ptr<SampleSource> CreateSource(const FrameFormat& format) override {
    // The mode is chosen anew for each format, from the list that Open has filled.
    return std::make_shared<CameraSource>(format, NearestMode(modes, format), camera);
  }

  const std::string name;
  const uint32_t index;
  CameraEntry camera; // both set by Open
  std::vector<FrameFormat> modes;
};

} // namespace

// The camera is not looked for until Open, so a wrong name or index shows only there.
std::shared_ptr<Component> CreateCameraCapture(std::string_view name, uint32_t index, const CapturePin& pin) {
  return std::make_shared<CameraCapture>(name, index, pin);
}

} // namespace orva
