// This is the screen of an X11 display.
#include "companions/engine/capture/capture_output.h"
#include "companions/engine/capture/libav_device.h"
#include "companions/engine/capture/screen.h"
#include "platform/display_watch.h"

namespace orva {
namespace {

using SharedWatch = std::shared_ptr<platform::DisplayWatch>;

class X11Reader : public ScreenReader {
 public:
  X11Reader(std::string display, SharedWatch watch) : display(std::move(display)), watch(std::move(watch)) {}

  // The device stays with the part of the screen that it began with, so another size takes another device.
  bool Read(const Use& use) override {
    const platform::DisplaySize size = watch->Size();
    if (size != openedSize) device.Close();
    openedSize = size;
    const AVFrame* frame = device.IsOpen() || OpenDevice() ? device.Read() : nullptr;
    return frame && use(DescribeFrame(*frame));
  }

 private:
  bool OpenDevice() {
    constexpr auto RetryPause = std::chrono::seconds(1);
    const auto now = CaptureClock::now();
    if (now < nextTry) return false;
    nextTry = now + RetryPause;
    std::lock_guard guard(platform::DisplayConnectLock());
    // The caller keeps the rate: the device is told one that it never waits for.
    return device.Open("x11grab", display, {{"framerate", "100000"}});
  }

  const std::string display;
  const SharedWatch watch;
  platform::DisplaySize openedSize;
  CaptureClock::time_point nextTry;
  LibavDevice device;
};

class X11Screen : public Screen {
 public:
  explicit X11Screen(const std::string& display)
      : display(display), watch(std::make_shared<platform::DisplayWatch>(display)) {}

  ScreenSize Size() override {
    const auto [width, height] = watch->Size();
    return {width, height};
  }
  std::unique_ptr<ScreenReader> CreateReader() override { return std::make_unique<X11Reader>(display, watch); }

 private:
  const std::string display;
  const SharedWatch watch;
};

} // namespace

std::shared_ptr<Screen> OpenX11Screen(const std::string& display) {
  auto screen = std::make_shared<X11Screen>(display);
  return screen->Size().IsSet() ? screen : nullptr;
}

} // namespace orva
