// A sprite that moves slowly stands between the pixels, or it would go in steps. Its image, scaled to about the right
// size, is resampled once more here to lie exactly where it belongs.
#pragma once

#include "core/overlay/image.h"

namespace orva::animation {

// This is one direction of an image's place in an area, both in pixels of the area.
struct FinePosition {
  double start, pixelLength; // where the image's first pixel begins, and how long each of its pixels is, which is near 1
  double visibleStart, visibleEnd;

  bool operator==(const FinePosition&) const = default;
};

class FineResampler {
 public:
  // `to` gets the same model and matrix. Its edges are as transparent as the image covers them in part. The colors of
  // `from` are multiplied by their alpha on the way if it has any.
  void Resample(const overlay::Image& from, const overlay::Image& to, const FinePosition& across,
                const FinePosition& down, bool hasAlpha);

 private:
  std::vector<uint8_t> paddedRow, columnAlpha;
};

} // namespace orva::animation
