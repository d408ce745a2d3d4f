// The sprites of a clip, and how one is drawn onto the stage.
#pragma once

#include "companions/engine/frame_view.h"
#include "companions/images/images.h"

#include <array>
#include <cmath>
#include <map>
#include <memory>
#include <vector>

namespace orva::animation {

// Bytes B, G, R, A, top row first, the colors multiplied by alpha.
struct Image {
  void Resize(uint32_t newWidth, uint32_t newHeight); // the memory only grows
  void Assign(const images::Bitmap& bitmap);
  FrameView View() const;

  uint32_t width = 0, height = 0;
  bool hasAlpha = false; // else the fourth bytes mean nothing
  std::vector<uint8_t> bytes;
};

// Values at some frames. Between two keys they change evenly; before the first and after the last they stay.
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
};

struct Sprite {
  Track<4> transform;
  Track<1> alpha = {{1}};
  Style style;
  std::shared_ptr<Image> image, spareImage; // a live source alternates between the two
};

// A sprite as it is in one frame.
struct Placement {
  std::shared_ptr<const Image> image;
  Transform transform;
  float alpha;
  Style style;
};

bool Draw(const Placement& placement, Image& stage, Image& scratch);

} // namespace orva::animation
