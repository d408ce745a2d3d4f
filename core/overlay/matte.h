// These are the library's own keys for pure green and pure blue. They are tables over all pairs of Cb and Cr, with one
// look-up a pixel. A matte does not change once it is made.
#pragma once

#include "core/overlay/image.h"

namespace orva::overlay {

class matte_t {
 public:
  virtual ~matte_t() = default;

  // This writes `value` for every pixel of the YCbCr image that doesn't have the key color, and 0 for the others.
  virtual void compute_alpha(const Image& image, const Plane& alpha, uint8_t value) const = 0;
  // This removes the cast of the key color from the pixels whose alpha is not 0.
  virtual void suppress_spill(const Image& image) const = 0;
};

// A pixel has the key color when that exceeds both other primaries by the key threshold. It has spill when green and
// blue differ towards the key color by more than the spill threshold. The matrix is that of the images.
std::unique_ptr<matte_t> create_matte_yuv_green(Matrix matrix, int keyThreshold, int spillThreshold);
std::unique_ptr<matte_t> create_matte_yuv_blue(Matrix matrix, int keyThreshold, int spillThreshold);

// These apply Gaussian smoothing into another plane of the same size. They copy the rim, on which the mask does not
// fit.
void smooth_matte_3x3(const Plane& from, const Plane& to);
void smooth_matte_5x5(const Plane& from, const Plane& to);

// This grows what is visible by `reach` pixels to all sides. `from` has a margin of as many pixels around `to`.
void DilateMatte(const Plane& from, const Plane& to, int reach);

} // namespace orva::overlay
