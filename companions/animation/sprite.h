// Describes the sprites of a clip: their images, their keys and their style.
#pragma once

#include "companions/images/images.h"
#include "engine/api/frame_view.h"

#include <array>
#include <cmath>
#include <map>
#include <memory>
#include <vector>

namespace orva::animation {

// An image is what a sprite shows: a frame in the color space in which it came, or an image file as BGRA, its colors
// multiplied by alpha. Its memory only grows.
class Image {
 public:
  Image() = default;
  Image(const Image&) = delete;
  Image& operator=(const Image&) = delete;

  void Assign(const images::Bitmap& bitmap);
  void Assign(const FrameView& frame); // opaque, whatever a fourth byte holds

  FrameView view;
  bool hasAlpha = false; // some pixel is not opaque
  uint64_t serial = 0;   // differs for each content of each image

 private:
  void Reshape(uint32_t colorSpace, uint32_t width, uint32_t height);

  std::vector<uint8_t> bytes;
};

void MakeOpaque(const FrameView& frame); // fills the fourth bytes of an RGB frame that has them

// A track has values at some frames, its keys. Between two keys they change evenly; before the first and after the last
// they stay.
template <size_t count>
struct Track {
  using Values = std::array<float, count>;

  Values At(uint32_t frame) const {
    const auto next = keys.lower_bound(frame);
    if (next == keys.end()) return keys.empty() ? withoutKeys : keys.rbegin()->second;
    if (next == keys.begin() || next->first == frame) return next->second;
    const auto& [previousFrame, previous] = *std::prev(next);
    const float share = float(frame - previousFrame) / float(next->first - previousFrame);
    Values values;
    for (size_t i = 0; i < count; ++i) values[i] = std::lerp(previous[i], next->second[i], share);
    return values;
  }

  Values withoutKeys = {};
  std::map<uint32_t, Values> keys = {};
};

using Transform = std::array<float, 4>; // x, y, width, height on the stage
inline constexpr float FarthestCoordinate = 1 << 20;

enum ScaleStyle : uint32_t { Stretch, Fit, Fill };
enum Blinds : uint32_t { NoBlinds, HorizontalSlats, VerticalSlats };
enum Mirror : uint32_t { LeftRight = 1, TopBottom = 2 };

struct Style {
  uint32_t zOrder = 0, scaleStyle = Stretch, mirrorAxis = 0;
  uint32_t blindsType = NoBlinds, blindsSlices = 1, blindsDirection = 0;

  bool operator==(const Style&) const = default;
};

struct Sprite {
  Track<4> transform;
  Track<1> alpha = {{1}};
  Style style;
  std::shared_ptr<Image> image, spareImage; // a live source alternates between the two
};

// A placement is a sprite as it is in one frame.
struct Placement {
  std::shared_ptr<const Image> image;
  Transform transform;
  float alpha;
  Style style;
  bool isSlow = false; // It moves or grows, by so little a frame that whole pixels would show as steps.
};

} // namespace orva::animation
