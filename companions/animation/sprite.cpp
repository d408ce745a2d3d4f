#include "companions/animation/sprite.h"

#include "companions/engine/api/images.h"

#include <cstring>

namespace orva::animation {
namespace {

constexpr int Opaque = 255;

constexpr uint8_t Times(int byte, int share) { return uint8_t((byte * share + Opaque / 2) / Opaque); }

// One direction of a sprite on the stage. Only what is visible is scaled, however large the sprite is.
struct Span {
  Span(double boxStart, double boxLength, double imageLength, uint32_t imagePixels, uint32_t stagePixels,
       bool isMirrored)
      : boxStart(boxStart), boxLength(boxLength) {
    const double imageStart = boxStart + (boxLength - imageLength) / 2;
    const auto onStage = [&](double position) { return int(std::clamp<double>(std::round(position), 0, stagePixels)); };
    first = onStage(std::max(boxStart, imageStart));
    count = onStage(std::min(boxStart + boxLength, imageStart + imageLength)) - first;
    const auto inImage = [&](int position) { return std::round((position - imageStart) / imageLength * imagePixels); };
    sourceFirst = uint32_t(std::clamp<double>(inImage(first), 0, imagePixels - 1));
    sourceCount = uint32_t(std::clamp<double>(inImage(first + count), sourceFirst + 1, imagePixels)) - sourceFirst;
    if (isMirrored) sourceFirst = imagePixels - sourceFirst - sourceCount;
  }

  // With blinds, alpha is the share of each slat that is shown.
  bool IsOnSlat(int index, const Placement& placement) const {
    const double slats = (first + index + 0.5 - boxStart) / boxLength * placement.style.blindsSlices;
    const double within = slats - std::floor(slats);
    return (placement.style.blindsDirection ? 1 - within : within) <= placement.alpha;
  }

  double boxStart, boxLength;
  int first, count;                  // on the stage
  uint32_t sourceFirst, sourceCount; // in the image
};

void BlendPixels(const uint8_t* from, uint8_t* __restrict to, int count, bool hasAlpha, int alpha) {
  if (!hasAlpha && alpha == Opaque) return void(std::memcpy(to, from, size_t(count) * 4));
  for (int i = 0; i < count * 4; i += 4) {
    const int kept = Opaque - (hasAlpha ? Times(from[i + 3], alpha) : alpha);
    for (int byte = i; byte < i + 4; ++byte)
      to[byte] = uint8_t(std::min(Times(from[byte], alpha) + Times(to[byte], kept), Opaque));
  }
}

void MirrorRow(uint8_t* row, int count) {
  for (int left = 0, right = count - 1; left < right; ++left, --right)
    std::swap_ranges(row + 4 * left, row + 4 * left + 4, row + 4 * right);
}

void BlendRows(const Placement& placement, Image& scaled, const Span& across, const Span& down, Image& stage) {
  const Style& style = placement.style;
  const int alpha = style.blindsType == NoBlinds ? int(std::lround(placement.alpha * Opaque)) : Opaque;
  for (int y = 0; y < down.count; ++y) {
    if (style.blindsType == HorizontalSlats && !down.IsOnSlat(y, placement)) continue;
    uint8_t* from = &scaled.bytes[size_t(style.mirrorAxis & TopBottom ? down.count - 1 - y : y) * scaled.width * 4];
    uint8_t* to = &stage.bytes[(size_t(down.first + y) * stage.width + across.first) * 4];
    if (style.mirrorAxis & LeftRight) MirrorRow(from, across.count);
    if (style.blindsType != VerticalSlats) {
      BlendPixels(from, to, across.count, placement.image->hasAlpha, alpha);
      continue;
    }
    for (int x = 0; x < across.count; ++x)
      if (across.IsOnSlat(x, placement)) BlendPixels(from + 4 * x, to + 4 * x, 1, placement.image->hasAlpha, alpha);
  }
}

} // namespace

void Image::Resize(uint32_t newWidth, uint32_t newHeight) {
  bytes.resize(std::max(bytes.size(), size_t(newWidth) * newHeight * 4));
  width = newWidth;
  height = newHeight;
}

void Image::Assign(const images::Bitmap& bitmap) {
  Resize(bitmap.Width(), bitmap.Height());
  const uint32_t pixelBytes = bitmap.BitsPerPixel() / 8;
  hasAlpha = pixelBytes == 4;
  uint8_t* to = bytes.data();
  for (uint32_t y = 0; y < height; ++y) {
    const uint8_t* from = bitmap.RowFromTop(y);
    for (uint32_t x = 0; x < width; ++x, from += pixelBytes, to += 4) {
      to[3] = hasAlpha ? from[3] : Opaque;
      for (int byte = 0; byte < 3; ++byte) to[byte] = Times(from[byte], to[3]);
    }
  }
}

FrameView Image::View() const {
  return {color::Bgra32, width, height, {const_cast<uint8_t*>(bytes.data())}, {int32_t(width * 4)}};
}

bool Draw(const Placement& placement, Image& stage, Image& scratch) {
  const auto [x, y, width, height] = placement.transform;
  if (width < 0.5f || height < 0.5f || placement.alpha <= 0) return true;
  const Image& image = *placement.image;
  const Style& style = placement.style;
  double xScale = double(width) / image.width, yScale = double(height) / image.height;
  if (style.scaleStyle != Stretch)
    xScale = yScale = style.scaleStyle == Fit ? std::min(xScale, yScale) : std::max(xScale, yScale);
  const Span across(x, width, xScale * image.width, image.width, stage.width, style.mirrorAxis & LeftRight);
  const Span down(y, height, yScale * image.height, image.height, stage.height, style.mirrorAxis & TopBottom);
  if (across.count < 1 || down.count < 1) return true;

  FrameView visible = image.View();
  visible.planes[0] += (size_t(down.sourceFirst) * image.width + across.sourceFirst) * 4;
  visible.width = across.sourceCount;
  visible.height = down.sourceCount;
  scratch.Resize(uint32_t(across.count), uint32_t(down.count));
  if (!RESIZE_MMX(visible, scratch.View())) return false;
  BlendRows(placement, scratch, across, down, stage);
  return true;
}

} // namespace orva::animation
