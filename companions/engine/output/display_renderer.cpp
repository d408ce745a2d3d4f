// The decoders of raw layouts: they show the frames that they are handed.
#include "companions/engine/output/display.h"

#include <atomic>
#include <optional>

namespace orva {
namespace {

class DisplayRenderer : public DisplayingComponent {
 public:
  DisplayRenderer(const DecoderRecord& record, uint32_t colorSpace)
      : DisplayingComponent(record.window, record.keepAspect, record.displayMode), namedColorSpace(colorSpace) {}

  // Callers keep tables of windows by the index, so all displays share one set of them.
  std::string IndexClass(const ComponentRequest&) const override { return "display"; }
  bool Run() override { return isRunning = true; }
  void Stop() override { isRunning = false; }

  // Color space 0 stands for packed RGB: the layout of the component's name, or the one that the bits tell.
  bool SetVideoFormat(uint32_t code, uint32_t width, uint32_t height, uint32_t bitsPerPixel, double) override {
    const bool isNamed = !code && FindColorSpace(namedColorSpace)->bitsPerPixel == bitsPerPixel;
    const uint32_t colorSpace = isNamed ? namedColorSpace : FormatColorSpace(code, bitsPerPixel);
    if (!IsFrameFormat(colorSpace, width, height)) return false;
    std::lock_guard guard(lock);
    format = {colorSpace, width, height};
    return true;
  }

  bool Render(const uint8_t* data, uint32_t length, uint32_t size) override {
    std::unique_lock guard(lock);
    auto [colorSpace, width, height] = format;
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

  // A renderer has no device: the picture adjustments are those of the display.
  bool GetControl(PictureControl kind, uint32_t property, uint32_t* value, uint32_t* flag) override {
    return DisplayingComponent::GetControl(OfDisplay(kind), property, value, flag);
  }
  bool SetControl(PictureControl kind, uint32_t property, uint32_t value, uint32_t flag) override {
    return DisplayingComponent::SetControl(OfDisplay(kind), property, value, flag);
  }

 private:
  static PictureControl OfDisplay(PictureControl kind) {
    return kind == PictureControl::Device ? PictureControl::Display : kind;
  }

  const uint32_t namedColorSpace;
  std::atomic<bool> isRunning = false;
  std::mutex lock; // guards the format
  struct {
    uint32_t colorSpace, width, height;
  } format = {namedColorSpace, 0, 0};
};

// The names of packed RGB say the order in a little-endian word: "RGB24" is B, G, R in memory.
std::optional<uint32_t> ColorSpaceOfName(std::string_view name) {
  if (name == "RGB24") return color::Bgr24;
  if (name == "RGB32") return color::Bgra32;
  for (const ColorSpaceLayout& known : colorSpaceLayouts)
    if (known.name == name) return known.code;
  return std::nullopt;
}

} // namespace

std::shared_ptr<Component> CreateDisplay(const ComponentRequest& request) {
  const auto colorSpace = ColorSpaceOfName(NameInBrackets(request.name, "Tolvek Brisan Decoder"));
  if (!request.decoder || !colorSpace) return nullptr;
  return std::make_shared<DisplayRenderer>(*request.decoder, *colorSpace);
}

} // namespace orva
