// This captures the screen of the X11 display that DISPLAY names, with the pointer.
#include "companions/engine/capture/capture_clock.h"
#include "companions/engine/capture/machine_video.h"
#include "platform/display_watch.h"

#include <cstdlib>

namespace orva {
namespace {

constexpr double OfferedRates[] = {30, 60};
constexpr uint32_t OfferedColorSpaces[] = {color::Yv12, color::Nv12, color::Yuy2, color::Bgra32};

bool OpenScreen(LibavDevice& device, const std::string& display) {
  std::lock_guard guard(platform::DisplayConnectLock());
  // The source keeps the rate itself: the device is told one that it never waits for.
  return device.Open("x11grab", display, {{"framerate", "100000"}});
}

class DesktopSource : public MachineVideoSource {
 public:
  DesktopSource(const FrameFormat& format, std::string display)
      : MachineVideoSource(format), display(std::move(display)), grid(format.frameRate, 1) {}

 private:
  bool OpenDevice() override { return OpenScreen(device, display); }
  const AVFrame* ReadFrame(StopSignal& stop, double* time) override {
    SampleGrid::Slot slot;
    if (!grid.Wait(stop, &slot)) return nullptr;
    *time = slot.time;
    return device.Read();
  }

  const std::string display;
  SampleGrid grid;
};

class DesktopCapture : public MachineVideoCapture {
 public:
  explicit DesktopCapture(const CapturePin& pin) : MachineVideoCapture(pin) {}

  bool Open() override {
    LibavDevice device;
    HasSignal(); // connects before the device does, and stays when it has left
    if (!OpenScreen(device, displayName)) return false;
    width = uint32_t(device.Decoder().width) & ~1u;
    height = uint32_t(device.Decoder().height) & ~1u;
    return SetFormat(OutputFormats().front());
  }

 private:
  bool HasSignal() override { return watch.Responds(); }
  std::vector<FrameFormat> OutputFormats() override {
    std::vector<FrameFormat> formats;
    for (const uint32_t colorSpace : OfferedColorSpaces)
      for (const double rate : OfferedRates) formats.push_back({colorSpace, width, height, rate});
    return formats;
  }
  std::shared_ptr<SampleSource> CreateSource(const FrameFormat& format) override {
    return std::make_shared<DesktopSource>(format, displayName);
  }

  const std::string displayName = DesktopName();
  platform::DisplayWatch watch{displayName};
  uint32_t width = 0, height = 0; // of the screen; set by Open
};

} // namespace

std::shared_ptr<Component> CreateDesktopCapture(const CapturePin& pin) { return std::make_shared<DesktopCapture>(pin); }

std::string DesktopName() {
  const char* name = std::getenv("DISPLAY");
  return name ? name : "";
}

bool HasDesktop() { return platform::DisplayWatch(DesktopName()).Responds(); }

} // namespace orva
