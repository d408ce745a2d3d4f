// A sprite that moves slowly stands between the pixels, or it would go in steps. Its image, scaled to about the right
// size, is resampled once more here to lie exactly where it belongs.
#pragma once

#include "core/overlay/image.h"

namespace orva::animation {

// This is one direction of an image's place in an area, both in pixels of the area.
struct FinePosition {
  double start;       // of the image's first pixel
  double pixelLength; // of each of its pixels, near 1
  double visibleStart, visibleEnd;

  bool Covers(uint32_t pixels) const { return visibleStart <= 0 && visibleEnd >= pixels; }
  FinePosition Halved() const { return {start / 2, pixelLength, visibleStart / 2, visibleEnd / 2}; } // for chroma
  bool operator==(const FinePosition&) const = default;
};

class FineResampler {
 public:
  // The edges of `to` become transparent where the image covers their pixels only in part. Without `hasAlpha` all
  // pixels of `from` have the same alpha; with it, their colors are multiplied by it on the way.
  void Resample(const overlay::Image& from, const overlay::Image& to, const FinePosition& across,
                const FinePosition& down, bool hasAlpha);
  // Does so with one plane of an opaque image that covers all of `to`.
  void Resample(const overlay::Plane& from, const overlay::Plane& to, const FinePosition& across,
                const FinePosition& down);

 private:
  std::vector<uint8_t> paddedRow, columnAlpha;
};

} // namespace orva::animation
