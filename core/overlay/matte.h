// The library's own keys for pure green and pure blue: tables over all pairs of Cb and Cr, one look-up a pixel.
// A matte does not change once it is made.
#pragma once

#include "core/overlay/image.h"

namespace orva::overlay {

class matte_t {
 public:
  virtual ~matte_t() = default;

  // Writes `value` for every pixel of the YCbCr image that is not of the key color, else 0.
  virtual void compute_alpha(const Image& image, const Plane& alpha, uint8_t value) const = 0;
  // Takes the cast of the key color out of the pixels whose alpha is not 0.
  virtual void suppress_spill(const Image& image) const = 0;
};

// A pixel is of the key color when that exceeds both other primaries by the key threshold, and has spill when green
// and blue differ towards it by more than the spill threshold.
std::unique_ptr<matte_t> create_matte_yuv_green(int keyThreshold, int spillThreshold);
std::unique_ptr<matte_t> create_matte_yuv_blue(int keyThreshold, int spillThreshold);

// Gaussian smoothing into another plane of the same size. The rim that the mask does not fit on is copied.
void smooth_matte_3x3(const Plane& from, const Plane& to);
void smooth_matte_5x5(const Plane& from, const Plane& to);

// Grows what is visible by `reach` pixels to all sides, into another plane of the same size; the rim likewise.
void DilateMatte(const Plane& from, const Plane& to, int reach);

} // namespace orva::overlay
