// This is the desktop device: it delivers the whole screen, with the pointer, at a steady rate.
#include "engine/capture/capture.h"
#include "engine/capture/capture_clock.h"
#include "engine/capture/screen.h"
#include "engine/capture/wayland/portal.h"
#include "engine/capture/wayland/shared_screen.h"

#include <cstdlib>
#include <cstring>

namespace orva {
namespace {

// The screen may change its size, which is reported as capture cards do with that of their signal.
constexpr uint32_t RateProperty = 208, SizeProperty = 210; // the size as width << 16 | height
constexpr double OfferedRates[] = {30, 60};
constexpr uint32_t OfferedColorSpaces[] = {color::Yv12, color::Nv12, color::Yuy2, color::Bgra32};

std::string X11Display() {
  const char* name = std::getenv("DISPLAY");
  return name ? name : "";
}

// A Wayland desktop has an X11 display too, for the windows of older programs. Nothing else can be seen there.
std::shared_ptr<Screen> OpenScreen() {
  return wayland::IsDesktop() ? wayland::OpenScreen() : OpenX11Screen(X11Display());
}

// An odd last row or column is left out, since chroma samples cover two by two pixels.
ScreenSize EvenPart(ScreenSize size) { return {size.width & ~1u, size.height & ~1u}; }

class DesktopSource : public SampleSource {
 public:
  DesktopSource(const FrameFormat& format, ScreenSize screenSize, std::unique_ptr<ScreenReader> reader)
      : format(format), firstSize(screenSize), reader(std::move(reader)), grid(format.frameRate, 1) {}

  bool Read(StopSignal& stop, CapturedSample* sample) override {
    SampleGrid::Slot slot;
    if (!grid.Wait(stop, &slot)) return false;
    sample->time = slot.time;
    return reader->Read([&](const LibavFrame& picture) { return Convert(picture, sample); });
  }
  void Close() override { reader.reset(); }

 private:
  bool Convert(const LibavFrame& picture, CapturedSample* sample) {
    const ScreenSize size = EvenPart({picture.width, picture.height});
    if (IsAwaitingFormat(size, sample->time)) return false;
    sample->length = uint32_t(DeliveredBytes(format));
    sample->data = buffers.Next(sample->length);
    return FitPicture(scaler, CropFrame(picture, 0, 0, size.width, size.height), format, sample->data);
  }

  // A host that takes the screen as it is gets another format soon after a change of its size. Frames that come before
  // that would have edges.
  bool IsAwaitingFormat(ScreenSize size, double time) {
    constexpr double LongestWait = 3;
    if (ScreenSize{format.width, format.height} != firstSize || size == firstSize) return false;
    if (!changeTime) changeTime = time;
    return time < *changeTime + LongestWait;
  }

  const FrameFormat format;
  const ScreenSize firstSize;
  std::unique_ptr<ScreenReader> reader;
  SampleGrid grid;
  SampleBuffers buffers;
  FrameScaler scaler;
  std::optional<double> changeTime;
};

class DesktopCapture : public VideoCapture, public SignalLock, public InputSelector, public CustomProperties {
 public:
  explicit DesktopCapture(const CapturePin& pin) : VideoCapture(pin) {}

  bool Open() override {
    screen = OpenScreen();
    if (!screen) return false;
    const std::vector<FrameFormat> formats = OutputFormats();
    return formats.empty() || SetFormat(formats.front());
  }

 private:
  ScreenSize Size() const { return EvenPart(screen->Size()); }

  bool HasSignal() override { return Size().IsSet(); }
  uint32_t Input() override { return 0; }
  bool SelectInput(uint32_t input) override { return input == 0; }

  bool GetProperty(uint32_t id, void* buffer, uint32_t bytes) override {
    const ScreenSize size = Size();
    const uint32_t value = id == RateProperty ? uint32_t(OfferedRates[0]) : size.width << 16 | size.height;
    if ((id != RateProperty && id != SizeProperty) || bytes != sizeof value) return false;
    std::memcpy(buffer, &value, bytes);
    return true;
  }
  bool SetProperty(uint32_t, const void*, uint32_t) override { return false; }

  std::vector<FrameFormat> OutputFormats() override {
    const auto [width, height] = Size();
    std::vector<FrameFormat> formats;
    if (!width) return formats; // the user has not shared it yet
    for (const uint32_t colorSpace : OfferedColorSpaces)
      for (const double rate : OfferedRates) formats.push_back({colorSpace, width, height, rate});
    return formats;
  }
  std::shared_ptr<SampleSource> CreateSource(const FrameFormat& format) override {
    return std::make_shared<DesktopSource>(format, Size(), screen->CreateReader());
  }

  std::shared_ptr<Screen> screen; // set by Open
};

} // namespace

std::shared_ptr<Component> CreateDesktopCapture(const CapturePin& pin) { return std::make_shared<DesktopCapture>(pin); }

bool NamesDesktop() { return wayland::IsDesktop() || !X11Display().empty(); }

bool HasDesktop() { return wayland::IsDesktop() ? wayland::HasPortal() : OpenX11Screen(X11Display()) != nullptr; }

} // namespace orva
