// These are the cameras of the machine, and the cards that have a driver of the system. Any format can be set: the
// nearest mode of the device is converted to it.
#include "companions/log.h"
#include "engine/black_edges.h"
#include "engine/capture/camera_stream.h"
#include "engine/capture/capture.h"
#include "engine/capture/capture_clock.h"
#include "engine/capture/followed_camera.h"
#include "engine/output/alsa.h"

#include <cstring>
#include <tuple>

namespace orva {
namespace {

using platform::Camera;
using platform::CameraControl;
using platform::CameraEntry;
using platform::CameraMode;
using platform::Television;
using platform::VideoSignal;

// ---- Modes

struct KnownMode {
  CameraMode mode;
  FrameFormat format; // the same in the words of hosts
  bool needsEveryFrame = false;
};

std::vector<KnownMode> ReadModes(const Camera& camera, const FrameFormat& wanted = {}) {
  std::vector<KnownMode> modes;
  for (const CameraMode& mode : camera.Modes({0, wanted.width, wanted.height})) {
    const CameraLayout* layout = FindCameraLayout(mode.fourCc);
    const FrameFormat format = {layout ? layout->colorSpace : 0, mode.width, mode.height, mode.frameRate};
    if (layout && IsCaptureFormat(format)) modes.push_back({mode, format, layout->needsEveryFrame});
  }
  const auto isGray = [](const KnownMode& known) { return known.format.colorSpace == color::Y800; };
  if (!std::ranges::all_of(modes, isGray)) std::erase_if(modes, isGray);
  return modes;
}

bool HasColor(const Camera& camera) {
  const std::vector<KnownMode> modes = ReadModes(camera);
  return !modes.empty() && modes.front().format.colorSpace != color::Y800;
}

constexpr double RateTolerance = 1.01; // 29.97 is asked for as 30

// What would be left of the mode's frame if it were cut to the wanted shape.
double UsefulPixels(const FrameFormat& mode, const FrameFormat& wanted) {
  const double shape = ShapeOf(wanted.width, wanted.height), width = std::min<double>(mode.width, mode.height * shape);
  return std::round(width * width / shape);
}

// A mode that is large and fast enough and needs no black edges comes first. Else the size counts most, then the shape
// and the rate. Then the least work decides.
CameraMode NearestMode(const std::vector<KnownMode>& modes, const FrameFormat& wanted) {
  const auto rank = [&](const KnownMode& known) {
    const FrameFormat& mode = known.format;
    const bool isSmaller = mode.width < wanted.width || mode.height < wanted.height;
    const double useful = UsefulPixels(mode, wanted), difference = useful - double(wanted.width) * wanted.height;
    const bool hasEdges = !AreAlike(ShapeOf(mode.width, mode.height), ShapeOf(wanted.width, wanted.height));
    const double missingRate = std::max(0.0, wanted.frameRate - mode.frameRate * RateTolerance);
    return std::tuple(isSmaller || hasEdges || missingRate > 0, isSmaller, std::abs(difference), hasEdges, missingRate,
                      known.needsEveryFrame, mode.colorSpace != wanted.colorSpace, mode.colorSpace == color::Mjpg,
                      mode.frameRate);
  };
  return std::ranges::min(modes, {}, rank).mode;
}

// A card that scales by itself would change the shape of its signal.
void KeepShapeOf(const VideoSignal& signal, std::vector<KnownMode>& modes) {
  const auto isDistorted = [&](const KnownMode& known) {
    return !AreAlike(ShapeOf(known.mode.width, known.mode.height), ShapeOf(signal.width, signal.height));
  };
  if (signal.width && !std::ranges::all_of(modes, isDistorted)) std::erase_if(modes, isDistorted);
}

bool NeedsAsMuch(const CameraMode& mode, const CameraMode& other) { // of a USB bus
  const auto pixelRate = [](const CameraMode& of) { return of.frameRate * of.width * of.height; };
  return mode.fourCc == other.fourCc && pixelRate(mode) >= pixelRate(other);
}

// A host that asks for nothing gets the largest fluent frame up to 1920 x 1080, in a layout that all consumers know,
// and from a card its signal as it is.
FrameFormat StartFormat(const std::vector<KnownMode>& modes, const VideoSignal& signal) {
  constexpr double FluentRate = 24, UsualRate = 30;
  constexpr int64_t UsualPixels = 1920 * 1080;
  const auto difference = [&](const KnownMode& known) {
    const FrameFormat& mode = known.format;
    const int64_t pixels = int64_t(mode.width) * mode.height;
    const bool isJerky = mode.frameRate < FluentRate;
    const bool isTooLarge = pixels > UsualPixels;
    return std::tuple(isJerky, isTooLarge, std::abs(pixels - UsualPixels), std::abs(mode.frameRate - UsualRate),
                      mode.colorSpace == color::Mjpg);
  };
  FrameFormat format = std::ranges::min(modes, {}, difference).format;
  if (signal.width) {
    format.width = signal.width;
    format.height = signal.height;
    format.frameRate = signal.rate / (signal.isInterlaced ? 2 : 1);
  }
  if (format.colorSpace != color::Yuy2 && format.colorSpace != color::Nv12) format.colorSpace = color::Yv12;
  format.width &= ~1u;
  format.height &= ~1u;
  return format;
}

// ---- Frames

// The component and the source of its present run share this.
struct CameraStatus {
  explicit CameraStatus(const CameraEntry& found) : camera(found) {}
  FollowedCamera camera;
  std::atomic<uint32_t> input = 0;
  std::atomic<Television> standard = Television::Automatic;
  std::atomic<bool> wasInUse = false, hasOtherSignal = false; // since, or than, it was last started
};

// Another program may have left the device to another input and signal. A refusal is returned as errno has it.
int Prepare(const Camera& camera, const CameraStatus& status) {
  if (!camera.SelectInput(status.input)) return errno;
  camera.FollowSignal(status.standard);
  return 0;
}

// Reads one camera for one run. A camera that fails or goes away is opened again until the run ends.
class CameraSource : public SampleSource {
 public:
  CameraSource(const FrameFormat& format, std::shared_ptr<CameraStatus> status)
      : format(format), status(std::move(status)), grid(format.frameRate, 1) {}

  bool Read(StopSignal& stop, CapturedSample* sample) override {
    constexpr auto RetryPause = std::chrono::seconds(1);
    if (status->hasOtherSignal) stream.Stop();
    if (!stream.IsRunning() && !Start()) {
      stop.Sleep(RetryPause);
      return false;
    }
    return repeats ? Repeat(stop, sample) : ReadNext(sample);
  }
  void Close() override { stream.Stop(); }

 private:
  bool Start() {
    const std::string path = status->camera.Path();
    status->wasInUse = status->hasOtherSignal = false;
    const int error = StartAt(path);
    if (error) stream.Stop();
    if (error && error != lastError) CompanionLog("Camera( %s ) FAIL!! %s", path.c_str(), std::strerror(error));
    lastError = error;
    status->wasInUse = error == EBUSY;
    repeats = stream.FrameRate() * RateTolerance < format.frameRate;
    return !error;
  }

  int StartAt(const std::string& path) {
    if (const int error = stream.Open(path)) return error;
    if (const int error = Prepare(stream.Device(), *status)) return error;
    hasSquarePixels = !stream.Device().Proportions();
    std::vector<KnownMode> modes = ReadModes(stream.Device(), format);
    if (hasSquarePixels) KeepShapeOf(stream.Device().Signal(status->standard), modes);
    int error = modes.empty() ? ENODEV : ENOSPC;
    // Other cameras may leave too little of a USB bus for the nearest mode, but enough for a smaller or compressed one.
    while (error == ENOSPC && !modes.empty()) {
      const CameraMode nearest = NearestMode(modes, format);
      error = stream.Start(nearest);
      std::erase_if(modes, [&](const KnownMode& known) { return NeedsAsMuch(known.mode, nearest); });
    }
    return error;
  }

  bool ReadNext(CapturedSample* sample) {
    constexpr int LongestWait = 20;
    constexpr double LeastStep = 0.001;
    return stream.TakeNewest(LongestWait, [&](const LibavFrame& frame, CaptureClock::time_point time) {
      const double shown = std::max(clock.At(time), lastTime + LeastStep);
      if (!Admit(shown)) return false;
      *sample = {lastTime = shown, buffers.Next(DeliveredBytes(format)), uint32_t(DeliveredBytes(format))};
      return Convert(frame, sample->data);
    });
  }

  // A format that is faster than the camera gets some frames more than once.
  bool Repeat(StopSignal& stop, CapturedSample* sample) {
    SampleGrid::Slot slot;
    if (!grid.Wait(stop, &slot)) return false;
    stream.TakeNewest(0, [&](const LibavFrame& frame, CaptureClock::time_point) {
      latest.resize(DeliveredBytes(format));
      return Convert(frame, latest.data());
    });
    if (latest.empty() || !stream.IsRunning()) return false;
    *sample = {slot.time, buffers.Next(latest.size()), uint32_t(latest.size())};
    std::ranges::copy(latest, sample->data);
    return true;
  }

  // The frame is cut to an even size rather than scaled by a pixel, since chroma samples cover two by two pixels. That
  // of television fills every format: its pixels have a shape of their own, which the component tells.
  bool Convert(LibavFrame frame, uint8_t* to) {
    frame.width &= ~1u;
    frame.height &= ~1u;
    return hasSquarePixels ? FitPicture(scaler, frame, format, to)
                           : scaler.Convert(frame, DescribeDelivered(format, to));
  }

  // Of a mode that is faster than the format only some frames go on.
  bool Admit(double time) {
    const double rate = stream.FrameRate();
    if (rate <= format.frameRate * RateTolerance) return true;
    if (time + 0.5 / rate < due) return false;
    due = std::max(due, time - 1 / rate) + 1 / format.frameRate;
    return true;
  }

  const FrameFormat format;
  const std::shared_ptr<CameraStatus> status;
  const RunClock clock;
  CameraStream stream;
  FrameScaler scaler;
  SampleBuffers buffers;
  double lastTime = 0, due = 0;
  int lastError = 0;
  bool repeats = false, hasSquarePixels = true;
  SampleGrid grid;
  std::vector<uint8_t> latest; // only while frames are repeated
};

// ---- Controls

struct NumberedControl {
  ControlGroup group;
  uint32_t property;
  CameraControl control;
};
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
  Control(const std::string& path, ControlGroup group, uint32_t property)
      : camera(path), isPictureValue(group == ControlGroup::ProcAmp && property < PictureControls::Count) {
    for (const NumberedControl& known : numberedControls) {
      if (known.group != group || known.property != property) continue;
      control = known.control;
      range = camera.Range(control);
    }
  }

  std::optional<platform::ControlRange> Range() const { return range && isPictureValue ? PictureRange : range; }
  std::optional<platform::ControlValue> Get() const {
    auto now = range ? camera.Get(control) : std::nullopt;
    if (now && isPictureValue) now->value = Rescale(now->value, *range, PictureRange);
    return now;
  }
  bool Set(platform::ControlValue wanted) const {
    if (range && isPictureValue) wanted.value = Rescale(wanted.value, PictureRange, *range);
    return range && camera.Set(control, wanted);
  }

 private:
  static constexpr platform::ControlRange PictureRange = {0, PictureControls::Highest, PictureControls::Neutral};

  static int32_t Rescale(int32_t value, platform::ControlRange from, platform::ControlRange to) {
    const bool isAbove = value > from.standard;
    const double fromSpan = double(isAbove ? from.high : from.low) - from.standard;
    const double toSpan = double(isAbove ? to.high : to.low) - to.standard;
    const double share = fromSpan == 0 ? 0 : std::min(1.0, (double(value) - from.standard) / fromSpan);
    return int32_t(std::lround(to.standard + share * toSpan));
  }

  const Camera camera;
  const bool isPictureValue;
  CameraControl control = {};
  std::optional<platform::ControlRange> range; // none: the camera lacks it
};

// ---- Component

namespace property { // the numbers under which cards report their signal
constexpr uint32_t Rate = 208, Size = 210, Proportions = 213, IsInterlaced = 223, IsRateFractional = 241;
}

std::optional<int32_t> NumberOf(const VideoSignal& signal, uint32_t id) {
  const int32_t rate = int32_t(std::lround(signal.rate));
  switch (id) {
    case property::Rate:
      return rate;
    case property::Size:
      return int32_t(signal.width << 16 | (signal.isInterlaced ? signal.height / 2 : signal.height));
    case property::IsInterlaced:
      return signal.isInterlaced;
    case property::IsRateFractional:
      return std::abs(signal.rate - rate / 1.001) < std::abs(signal.rate - rate);
  }
  return std::nullopt;
}

// A measured rate is never quite the same.
bool HaveSameFormat(const VideoSignal& one, const VideoSignal& other) {
  return one.width == other.width && one.height == other.height && one.isInterlaced == other.isInterlaced &&
         std::abs(one.rate - other.rate) < 1;
}

class CameraCapture : public VideoCapture,
                      public SignalLock,
                      public InputSelector,
                      public AnalogStandards,
                      public CustomProperties {
 public:
  CameraCapture(std::string_view name, uint32_t index, const CapturePin& pin)
      : VideoCapture(pin), name(name), index(index) {}

  bool Open() override {
    const auto found = FindCamera(name, index);
    if (!found) return Refuse(platform::IsCameraForbidden() ? "NO PERMISSION FOR /dev/video*" : "NO SUCH CAMERA");
    const Camera camera(found->path);
    if (camera.IsInUse()) return Refuse("IN USE");
    status = std::make_shared<CameraStatus>(*found);
    Prepare(camera, *status);
    measured = camera.Signal(status->standard);
    isOn = measured.isOn;
    const std::vector<KnownMode> modes = ReadModes(camera);
    return modes.empty() ? Refuse("NO KNOWN FORMAT") : SetFormat(StartFormat(modes, measured));
  }

  bool HasSignal() override {
    const Camera camera(Path());
    if (!camera.IsOpen() || (status->wasInUse && camera.IsInUse())) return false;
    status->wasInUse = false;
    const VideoSignal now = camera.Signal(status->standard);
    const std::lock_guard guard(signalLock);
    isOn = now.isOn;
    if (isOn && !HaveSameFormat(std::exchange(measured, now), now)) status->hasOtherSignal = true;
    return isOn;
  }

  uint32_t Input() override { return status->input; }
  uint32_t InputCount() override { return Camera(Path()).InputCount(); }
  bool SelectInput(uint32_t input) override {
    if (!Camera(Path()).SelectInput(input)) return false;
    status->input = input;
    return true;
  }

  // The device is set to it with the next run.
  void SetStandard(uint32_t mask) override {
    status->standard = mask & SixtyHertzStandards   ? Television::SixtyHertz
                       : mask & FiftyHertzStandards ? Television::FiftyHertz
                                                    : Television::Automatic;
  }
  uint32_t DetectStandard() override { return HasSignal() ? Standard() : 0; }
  uint32_t Standard() override {
    const std::lock_guard guard(signalLock);
    return measured.rate > 50 ? SixtyHertz : FiftyHertz;
  }

  // Besides the signal, these are the controls of the driver under its own numbers.
  bool GetProperty(uint32_t id, void* buffer, uint32_t bytes) override {
    const auto value = id >= Camera::LowestControl ? Camera(Path()).Read(id) : SignalProperty(id);
    if (!value || !buffer || bytes < sizeof *value) return false;
    std::memcpy(buffer, &*value, sizeof *value);
    return true;
  }
  bool SetProperty(uint32_t id, const void* buffer, uint32_t bytes) override {
    int32_t value;
    if (id < Camera::LowestControl || !buffer || bytes != sizeof value) return false;
    std::memcpy(&value, buffer, sizeof value);
    return Camera(Path()).Write(id, value);
  }

  bool GetControl(ControlGroup group, uint32_t property, uint32_t* value, uint32_t* flag) override {
    const auto now = Control(Path(), group, property).Get();
    if (!now) return false;
    *value = uint32_t(now->value) | (now->isAutomatic && !flag ? AutomaticControl : 0);
    if (flag) *flag = now->isAutomatic;
    return true;
  }
  bool SetControl(ControlGroup group, uint32_t property, uint32_t value, uint32_t flag) override {
    const bool isAutomatic = group == ControlGroup::ProcAmp ? value & AutomaticControl : flag;
    return Control(Path(), group, property).Set({int32_t(value), isAutomatic});
  }
  bool GetControlRange(ControlGroup group, uint32_t property, uint32_t* low, uint32_t* high,
                       uint32_t* standard) override {
    const auto range = Control(Path(), group, property).Range();
    if (!range) return false;
    *low = uint32_t(range->low);
    *high = uint32_t(range->high);
    *standard = uint32_t(range->standard);
    return true;
  }

 private:
  static constexpr uint32_t SixtyHertz = 0x1, SixtyHertzStandards = 0xA07;
  static constexpr uint32_t FiftyHertz = 0x10, FiftyHertzStandards = 0x7FFFFFFF & ~SixtyHertzStandards;

  bool Refuse(const char* reason) const {
    CompanionLog("Capture( %s, %u ) FAIL!! %s", name.c_str(), index, reason);
    return false;
  }
  std::string Path() const { return status->camera.Path(); }
  std::optional<int32_t> SignalProperty(uint32_t id) {
    if (id == property::Proportions) {
      const auto shape = Camera(Path()).Proportions();
      return shape ? std::optional(int32_t(shape->first << 16 | shape->second)) : std::nullopt;
    }
    const std::lock_guard guard(signalLock);
    return isOn && measured.width ? NumberOf(measured, id) : std::nullopt;
  }

  // Several layouts of the device may look the same to the host.
  std::vector<FrameFormat> OutputFormats() override {
    std::vector<FrameFormat> formats;
    for (const KnownMode& known : ReadModes(Camera(Path())))
      if (!std::ranges::count(formats, known.format)) formats.push_back(known.format);
    return formats;
  }
  std::shared_ptr<SampleSource> CreateSource(const FrameFormat& format) override {
    return std::make_shared<CameraSource>(format, status);
  }

  const std::string name;
  const uint32_t index;
  std::shared_ptr<CameraStatus> status; // set by Open
  std::mutex signalLock;                // guards the next two
  bool isOn = false;
  VideoSignal measured; // last
};

} // namespace

std::optional<CameraEntry> FindCamera(const std::string& name, uint32_t index) {
  std::vector<CameraEntry> cameras = platform::ListCameras();
  if (name == capture_device::AnyCamera) {
    // The host itself may feed a virtual one, and what a laptop knows its owner's face by is a camera, too.
    std::ranges::stable_partition(cameras, [](const CameraEntry& camera) {
      return camera.driver != platform::LoopbackDriver && HasColor(Camera(camera.path));
    });
  } else {
    const bool isWholeName = std::ranges::count(cameras, name, &CameraEntry::name);
    std::erase_if(cameras, [&](const CameraEntry& camera) {
      return isWholeName ? camera.name != name : camera.name.find(name) == std::string::npos;
    });
  }
  return index < cameras.size() ? std::optional(cameras[index]) : std::nullopt;
}

std::shared_ptr<Component> CreateCameraCapture(std::string_view name, uint32_t index, const CapturePin& pin) {
  return std::make_shared<CameraCapture>(name, index, pin);
}

} // namespace orva
