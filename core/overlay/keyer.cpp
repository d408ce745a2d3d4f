/*
 * Works out which pixels of a YCbCr image have the key color and writes the result to its alpha
 * plane. Keyer::Key takes one of three routes: soft matting once the configuration has asked for
 * it, the distance from the key for colors other than the two standard ones, and tables for green
 * and blue. Only the table route uses the outline and can return a box smaller than the image. It
 * keeps its tables until the settings change.
 */
#include "core/overlay/keyer.h"

#include "core/runtime/configuration.h"
#include "include/orva/overlay.h"
#include "primitives/prim.h"

#include <algorithm>

namespace orva::overlay {
namespace {

constexpr int MaxSquaredDistance = 3 * 255 * 255;
constexpr int StrictestThreshold = 127; // With this threshold the keying by distance takes no pixel away.

// The host's thresholds mean this to the soft matting: each is added to the least value, up to the most.
constexpr int LeastAngle = 40, MostAngle = 90, LeastSpill = 30, MostSpill = 128;
constexpr uint32_t MostSoftness = 5;
constexpr int SolidUpTo = 20, ClearFrom = 50;

constexpr uint32_t ExchangeRedAndBlue(uint32_t color) {
  return (color & 0xFF) << 16 | (color & 0xFF00) | (color >> 16 & 0xFF);
}

// The three bytes become an image of one pixel that ConvertColors changes in place. They must be
// BT.601, the matrix that `pixel` has by default.
void ChangeMatrix(uint8_t& y, uint8_t& cb, uint8_t& cr, Matrix matrix) {
  const Plane planes[] = {{&y, 1, 1, 1}, {&cb, 1, 1, 1}, {&cr, 1, 1, 1}};
  const Image pixel{ColorModel::YCbCr, {planes[0], planes[1], planes[2]}};
  Image changed = pixel;
  changed.matrix = matrix;
  ConvertColors(pixel, changed);
}

// An empty box stays empty, as margins would make a box out of nothing. Otherwise the result is
// clipped: x 10 and width 20 with margin 4 in an image 30 wide give x 6 and width 24.
SignedRect Widen(const SignedRect& box, int margin, const Image& image) {
  if (box.IsEmpty()) return box;
  const int left = std::max(box.x - margin, 0), top = std::max(box.y - margin, 0);
  const int right = std::min(box.x + box.width + margin, image.Width());
  const int bottom = std::min(box.y + box.height + margin, image.Height());
  return {left, top, right - left, bottom - top};
}

void CleanUp(const Plane& from, const Plane& to, uint32_t level) {
  if (level == 1)
    smooth_matte_3x3(from, to);
  else
    smooth_matte_5x5(from, to);
}

// A pixel is transparent up to a squared distance from the key, and opaque from twice that on. In between, alpha
// follows a parabola.
void KeyByDistance(const Image& image, const ChromaKey& key, uint8_t alpha) {
  // With a threshold of 117 the radius is 10 and `inner` is 300. A squared distance of 450 then
  // gives a share of 0.5 and a quarter of alpha, 63 of 255. The square is taken in 64 bits, since
  // a threshold far below zero would overflow an int.
  const int64_t radius = StrictestThreshold - std::clamp(key.threshold, -MaxSquaredDistance, MaxSquaredDistance);
  // The cap lies one above the largest distance that two pixels can have, so at the cap every
  // pixel is transparent.
  const int inner = int(std::min<int64_t>(3 * radius * radius, MaxSquaredDistance + 1));
  // Zero would be a divisor below.
  if (!inner) return FillPlane(image.Alpha(), alpha);
  // The centre is found with red and blue exchanged, and Cb and Cr exchanged back. That is near the key color, not on
  // it, but the thresholds that hosts have chosen depend on it.
  auto [keyY, keyCr, keyCb] = ToYCbCr(ExchangeRedAndBlue(key.color), Matrix::Bt601);
  // The exchange happens in BT.601, so the change to the image's matrix must follow it.
  ChangeMatrix(keyY, keyCb, keyCr, image.matrix);
  for (int y = 0; y < image.Height(); ++y) {
    const auto [luma, cb, cr, row] = image.Rows(y);
    for (int x = 0, width = image.Width(); x < width; ++x) {
      const int dy = luma[x] - keyY, dcb = cb[x] - keyCb, dcr = cr[x] - keyCr;
      const double share = double(std::clamp(dy * dy + dcb * dcb + dcr * dcr - inner, 0, inner)) / inner;
      row[x] = uint8_t(int(alpha * (share * share)));
    }
  }
}

} // namespace

// Only the exact colors count: a green that is off by one is keyed by distance.
KeyKind KindOfKey(uint32_t color) {
  const uint32_t primaries = color & 0xFFFFFF;
  if (primaries == ORVA_KEY_GREEN) return KeyKind::Green;
  return primaries == ORVA_KEY_BLUE ? KeyKind::Blue : KeyKind::Other;
}

YCbCr ToYCbCr(uint32_t color, Matrix matrix) {
  const uint8_t rgb[] = {uint8_t(color), uint8_t(color >> 8), uint8_t(color >> 16)};
  YCbCr converted;
  PrimRgbToYCbCr8uC3(rgb, sizeof rgb, converted.data(), sizeof converted, 1, 1);
  ChangeMatrix(converted[0], converted[1], converted[2], matrix);
  return converted;
}

SignedRect Keyer::Key(const Image& image, const ChromaKey& key, uint8_t alpha, const OverlayBorder& outline) {
  if (configuration.usesSoftMatting && !matting) matting = std::make_unique<OpMatting>();
  if (matting)
    KeyWithMatting(image, key, alpha);
  else if (KindOfKey(key.color) == KeyKind::Other)
    KeyByDistance(image, key, alpha);
  else
    return KeyWithMatte(image, key, alpha, outline);
  return image.Whole();
}

void Keyer::KeyWithMatting(const Image& image, const ChromaKey& key, uint8_t alpha) {
  const auto [keyY, keyCb, keyCr] = ToYCbCr(key.color, image.matrix);
  // A threshold of 20 becomes an angle of 60, and from 50 on it is 90.
  matting->createByYUV({.keyY = keyY,
                        .keyCb = keyCb,
                        .keyCr = keyCr,
                        .angle = std::min(key.threshold, MostAngle - LeastAngle) + LeastAngle,
                        .softness = int(std::min(key.cleanUpLevel, MostSoftness)),
                        .clearFrom = ClearFrom,
                        .spill = std::min(key.spillThreshold, MostSpill - LeastSpill) + LeastSpill,
                        .solidUpTo = SolidUpTo});
  const auto [luma, cb, cr, alphaPlane] = image.Rows();
  matting->ckYUV444_alpha(luma, cb, cr, alphaPlane, image.Stride(), image.Width(), image.Height());
  ScaleAlpha(image.Alpha(), alpha);
}

const matte_t& Keyer::MatteFor(const ChromaKey& key, Matrix matrix) {
  const MatteSettings wanted{KindOfKey(key.color), matrix, key.threshold, key.spillThreshold};
  // Default settings can equal the wanted ones before any tables exist, hence the first test. The
  // settings are stored after the tables, so if creation throws, the two still match.
  if (!matte || wanted != matteSettings) {
    const auto create = wanted.kind == KeyKind::Green ? create_matte_yuv_green : create_matte_yuv_blue;
    matte = create(matrix, key.threshold, key.spillThreshold);
    matteSettings = wanted;
  }
  return *matte;
}

SignedRect Keyer::KeyWithMatte(const Image& image, const ChromaKey& key, uint8_t alpha, const OverlayBorder& outline) {
  const matte_t& tables = MatteFor(key, image.matrix);
  const bool hasOutline = outline.width && key.cleanUpLevel;
  // Smoothing needs its source apart from its target, and DrawOutline needs the hard matte again
  // after the alpha plane has been overwritten.
  const Plane hardAlpha = key.cleanUpLevel ? hardAlphaMemory.Reserve(image.Width(), image.Height()) : image.Alpha();
  // With an outline, the subject is laid on the color at full strength, and its alpha is applied
  // to both at the end.
  tables.compute_alpha(image, hardAlpha, hasOutline ? Opaque : alpha);
  // Smoothing comes before suppress_spill, which skips pixels of alpha 0, so edge pixels that
  // smoothing makes visible are corrected too.
  if (key.cleanUpLevel) CleanUp(hardAlpha, image.Alpha(), key.cleanUpLevel);
  if (key.removeSpill) tables.suppress_spill(image);

  const int margin = 2 * int(std::min<uint32_t>(key.cleanUpLevel, INT16_MAX) + outline.width);
  const SignedRect box = Widen(BoxOfVisible(key.removeSpill ? image.Alpha() : hardAlpha), margin, image);
  if (hasOutline && !box.IsEmpty()) {
    const Image subject = image.Part(box);
    DrawOutline(subject, hardAlpha.Part(box), key.cleanUpLevel, outline);
    constexpr int In256ths = 8;
    if (alpha < Opaque)
      PrimMulConst8uC1I(alpha, subject.Alpha().pixels, subject.Stride(), box.width, box.height, In256ths);
  }
  return box;
}

// This lays the subject on the outline's color, and shows a little more of that color than the subject's shape.
void Keyer::DrawOutline(const Image& image, const Plane& hardAlpha, uint32_t cleanUpLevel,
                        const OverlayBorder& outline) {
  const YCbCr color = ToYCbCr(outline.color, image.matrix);
  outlineRow.Reserve(image.Width(), 1, ColorModel::YCbCr);
  for (int c = 0; c < Image::AlphaPlane; ++c) FillPlane(outlineRow.planes[c], color[c]);
  FillPlane(outlineRow.Alpha(), Opaque);
  constexpr int SameRowAgain = 0;
  // This mixes the colors by the smoothed alpha, so it must run before the last step replaces that
  // alpha.
  PrimAlphaComposite8uP4(image.Rows().data(), image.Stride(), outlineRow.Rows().data(), SameRowAgain,
                         image.Rows().data(), image.Stride(), image.Width(), image.Height(), PrimAlphaOver);

  // Where the subject is cut off by the image's edge, the outline goes on to there.
  const int margin = int(outline.width);
  const Plane wide = marginMemory.Reserve(image.Width() + 2 * margin, image.Height() + 2 * margin);
  // Reserve may hand back old contents, and the dilation reads the margin, which must count as
  // transparent.
  FillPlane(wide, 0);
  CopyPlane(hardAlpha, wide.Part({margin, margin, image.Width(), image.Height()}));
  const Plane dilated = dilatedMemory.Reserve(image.Width(), image.Height());
  DilateMatte(wide, dilated, margin);
  CleanUp(dilated, image.Alpha(), cleanUpLevel);
}

} // namespace orva::overlay
