// The decoders of raw layouts show the frames that they are handed.
#include "engine/codecs/codec.h"
#include "engine/output/display.h"

#include <atomic>

namespace orva {
namespace {

class DisplayComponent : public DisplayingComponent, public TakesVideoFormat, public Rendering {
 public:
  DisplayComponent(const DecoderRecord& record, uint32_t colorSpace)
      : DisplayingComponent(record.window, record.keepAspect, record.displayMode), format{colorSpace} {}

  bool Run() override { return isRunning = true; }
  void Stop() override { isRunning = false; }

  bool SetVideoFormat(const FrameFormat& wanted) override {
    if (!IsFrameFormat(wanted.colorSpace, wanted.width, wanted.height)) return false;
    std::lock_guard guard(lock);
    format = wanted;
    return true;
  }

  bool Render(const uint8_t* data, uint32_t length, uint32_t size) override {
    std::unique_lock guard(lock);
    auto [colorSpace, width, height, frameRate] = format;
    guard.unlock();
    if (size > 1) {
      width = size >> 16;
      height = size & 0xFFFF;
    }
    if (!isRunning || !data || !IsFrameFormat(colorSpace, width, height)) return false;
    if (length < FrameBytes(colorSpace, width, height)) return false;
    display->Show(colorSpace, width, height, data);
    return true;
  }

 private:
  std::atomic<bool> isRunning = false;
  std::mutex lock; // guards the format
  FrameFormat format;
};

} // namespace

std::shared_ptr<Component> MakeDisplayComponent(uint32_t colorSpace, const DecoderRecord& record) {
  return std::make_shared<DisplayComponent>(record, colorSpace);
}

} // namespace orva
