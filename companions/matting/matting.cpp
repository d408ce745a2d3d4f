/*
 * Turns the chroma of a pixel into an alpha and a cleaned color by way of a table. createByYUV has
 * KeyOut fill one entry for each pair of Cb and Cr, and has to run before ckYUV444_alpha, which
 * looks every pixel up and then lets Soften smooth the alpha in place. The settings that the first
 * call stores also tell how many passes Soften makes.
 */
#include "companions/matting/matting.h"

#include "primitives/prim.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <numbers>

namespace orva {
namespace {

constexpr int Neutral = 128, Black = 16;
constexpr double FullKeyness = 200;

uint8_t ToByte(double value) { return uint8_t(std::clamp(value, 0.0, 255.0) + 0.5); }

} // namespace

// With a key that lies 100 from gray, and limits of 40 and 140, a pixel of the same hue at 50 has
// half the full keyness, 100. So clear is 0.6 and the alpha 102.
OpMatting::KeyedColor OpMatting::KeyOut(int cb, int cr) const {
  const double keyU = settings.keyCb - Neutral, keyV = settings.keyCr - Neutral;
  // A gray key has no hue and keys nothing.
  const double saturation = std::max(std::sqrt(keyU * keyU + keyV * keyV), 1.0);
  const double u = cb - Neutral, v = cr - Neutral;
  const double along = (u * keyU + v * keyV) / saturation;
  const double aside = std::abs(v * keyU - u * keyV) / saturation;
  const double keyness = std::max(along - aside * sidePenalty, 0.0) / saturation;
  const double clear =
      std::clamp((keyness * FullKeyness - settings.solidUpTo) / (settings.clearFrom - settings.solidUpTo), 0.0, 1.0);
  // The more of the screen shines through a pixel, the more of its color is the screen's.
  const double removed = keyness * std::lerp(std::clamp(settings.spill / 128.0, 0.0, 1.0), 1.0, clear);
  return {ToByte(255 * (1 - clear)), ToByte(removed * (1 - clear) * (settings.keyY - Black)),
          ToByte(cb - removed * keyU), ToByte(cr - removed * keyV)};
}

void OpMatting::createByYUV(const Settings& wanted) {
  // Settings of zeros equal the initial ones, so the empty table has to tell the first call.
  if (!keyedColors.empty() && wanted == settings) return;
  keyedColors.resize(256 * 256);
  settings = wanted;
  // At this angle aside / along is the tangent, so the penalty uses up all of along and the
  // keyness is 0.
  sidePenalty = 1 / std::tan(std::clamp(settings.angle, 1, 90) * std::numbers::pi / 180);
  for (int cb = 0; cb < 256; ++cb)
    for (int cr = 0; cr < 256; ++cr) keyedColors[cb << 8 | cr] = KeyOut(cb, cr);
}

void OpMatting::ckYUV444_alpha(uint8_t* y, uint8_t* cb, uint8_t* cr, uint8_t* alpha, int stride, int width,
                               int height) {
  const KeyedColor* table = keyedColors.data();
  for (std::ptrdiff_t row = 0; row < height; ++row)
    for (std::ptrdiff_t at = row * stride, end = at + width; at < end; ++at) {
      const KeyedColor keyed = table[cb[at] << 8 | cr[at]];
      y[at] = uint8_t(std::max(y[at] - keyed.lumaLoss, 0));
      cb[at] = keyed.cb;
      cr[at] = keyed.cr;
      alpha[at] = keyed.alpha;
    }
  Soften(alpha, stride, width, height);
}

void OpMatting::Soften(uint8_t* alpha, int stride, int width, int height) {
  if (width < 3 || height < 3) return;
  for (int pass = 0; pass < settings.softness; ++pass) {
    unsoftened.resize(size_t(width) * height);
    // Each pass filters from a copy. The outermost pixels keep their alpha, since the mask would
    // reach beyond the image there.
    PrimCopy8uC1(alpha, stride, unsoftened.data(), width, width, height);
    PrimFilterGauss8uC1(&unsoftened[width + 1], width, alpha + stride + 1, stride, width - 2, height - 2, PrimMask3x3);
    // The edge is softened inwards only: the screen has no color of the subject to show, and would give it a dark seam.
    for (std::ptrdiff_t row = 0; row < height; ++row) {
      uint8_t* softened = alpha + row * stride;
      // A 0 beside a 255 stays 0, whatever the filter made of it.
      std::transform(softened, softened + width, &unsoftened[row * width], softened, std::ranges::min);
    }
  }
}

} // namespace orva
