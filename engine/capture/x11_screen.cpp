// This is the screen of an X11 display.
#include "engine/capture/capture_output.h"
#include "engine/capture/libav_device.h"
#include "engine/capture/screen.h"
#include "platform/display_reader.h"

extern "C" {
#include <libavutil/imgutils.h>
}

#include <algorithm>
#include <optional>

namespace orva {
namespace {

using SharedWatch = std::shared_ptr<platform::DisplayWatch>;

// This reads the displays that the device of libavdevice can't: without shared memory it loses its connection, and it
// knows no pixels of 30 bits.
class PlainReader {
 public:
  explicit PlainReader(const std::string& display) : screen(display) {}

  bool IsConnected() const { return screen.IsConnected(); }
  bool IsNeeded() const { return !screen.SharesMemory() || screen.Depth() == DeepColor; }

  bool Read(platform::DisplaySize size, const ScreenReader::Use& use) {
    const Layout* const layout = std::ranges::find(layouts, screen.Depth(), &Layout::depth);
    const std::span<uint8_t> rows = screen.Read(size);
    if (layout == std::end(layouts) || rows.empty()) return false;
    LibavFrame picture = {.format = layout->format, .width = size.width, .height = size.height};
    picture.planes[0] = rows.data();
    picture.strides[0] = int(rows.size() / size.height);
    return picture.strides[0] >= av_image_get_linesize(layout->format, int(size.width), 0) && use(picture);
  }

 private:
  static constexpr uint32_t DeepColor = 30;
  struct Layout {
    uint32_t depth;
    AVPixelFormat format;
  };
  static constexpr Layout layouts[] = {
      {16, AV_PIX_FMT_RGB565LE}, {24, AV_PIX_FMT_BGR0}, {DeepColor, AV_PIX_FMT_X2RGB10LE}};

  platform::DisplayReader screen;
};

class X11Reader : public ScreenReader {
 public:
  X11Reader(std::string display, SharedWatch watch) : display(std::move(display)), watch(std::move(watch)) {}

  // The device stays with the part of the screen that it began with, so another size takes another device.
  bool Read(const Use& use) override {
    const platform::DisplaySize size = watch->Size();
    if (size != openedSize) device.Close();
    openedSize = size;
    if (!size.width) return false;
    if (!plainReader || !plainReader->IsConnected()) plainReader.emplace(display);
    if (plainReader->IsNeeded()) return plainReader->Read(size, use);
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
  std::optional<PlainReader> plainReader;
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
