/*
 * Brings a frame to a target's layout, size and shape, trying the primitives before the engine's
 * general converter. Fit first crops or turns the source, and all scaling then goes through
 * Stretch, which picks a copy, Repack, Enlarge or the converter. FitWithBorders and JoinEyes use
 * it on parts of the target. Heights must not be 0, since shapes are divided by them.
 */
#include "core/feed/frame_fitter.h"

#include "primitives/prim.h"

#include <algorithm>

namespace orva {
namespace {

// As planes, YV12 and I420 are one and the same.
uint32_t PlaneKind(const FrameView& view) { return view.colorSpace == color::I420 ? color::Yv12 : view.colorSpace; }

// Converts between the usual camera layouts, at one size. If this returns false, the engine's converter has to do it.
bool Repack(const FrameView& from, const FrameView& to) {
  const auto is = [&](uint32_t source, uint32_t target) {
    return PlaneKind(from) == source && PlaneKind(to) == target;
  };
  const int width = int(from.width), height = int(from.height);
  const auto &in = from.planes, &out = to.planes;
  const auto &inStrides = from.strides, &outStrides = to.strides;
  if (is(color::Yuy2, color::Yv12))
    return PrimYCbCr422ToYCbCr420_8uC2P3(in[0], inStrides[0], out, outStrides, width, height) == PrimOk;
  if (is(color::Nv12, color::Yv12))
    return PrimYCbCr420_8uP2P3(in[0], inStrides[0], in[1], inStrides[1], out, outStrides, width, height) == PrimOk;
  if (is(color::Nv12, color::Yuy2))
    return PrimYCbCr420ToYCbCr422_8uP2C2(in[0], inStrides[0], in[1], inStrides[1], out[0], outStrides[0], width,
                                         height) == PrimOk;
  if (!is(color::Yv12, color::Yuy2)) return false;
  // This primitive wants Cr ahead of Cb, so the last two planes trade places; otherwise the colors
  // would come out swapped.
  const uint8_t* const crFirst[] = {in[0], in[2], in[1]};
  return PrimYCrCb420ToYCbCr422_8uP3C2(crFirst, inStrides, out[0], outStrides[0], width, height) == PrimOk;
}

// Enlarges within one layout of 8-bit samples. If this returns false, the engine's converter has to do it. This filter
// would skip pixels of what shrinks, and with them the thin strokes of texts.
bool Enlarge(const FrameView& from, const FrameView& to) {
  if (from.width > to.width || from.height > to.height) return false;
  const uint32_t kind = PlaneKind(from);
  const bool isPacked = kind == color::Yuy2;
  if (kind != PlaneKind(to) || !(isPacked || kind == color::Yv12 || kind == color::Yv24)) return false;
  const auto& resize = isPacked ? PrimResizeYCbCr422_8u : PrimResize8uC1;
  const int pixelBytes = isPacked ? 2 : 1;
  const double xFactor = double(to.width) / from.width, yFactor = double(to.height) / from.height;
  for (uint32_t i = 0; i < PlaneCount(kind); ++i) {
    const BytePlane in = PlaneOf(from, i), out = PlaneOf(to, i);
    // The resizer counts pixels, not bytes: a Yuy2 row of 1280 bytes is 640 pixels wide, while a
    // chroma plane of Yv12 has one byte for each of its samples.
    const int width = in.rowBytes / pixelBytes;
    if (resize(in.data, width, in.rows, in.stride, 0, 0, width, in.rows, out.data, out.stride,
               out.rowBytes / pixelBytes, out.rows, xFactor, yFactor, PrimLinear) != PrimOk)
      return false;
  }
  return true;
}

double ShapeOf(const FrameView& view) { return double(view.width) / view.height; }

// Returns the largest area in the middle of `outer` that has this shape.
Rect CenteredArea(const FrameView& outer, double shape) {
  const auto margin = [](uint32_t whole, double kept) {
    const uint32_t leavingTwo = whole > 2 ? (whole - 2) / 2 : 0;
    // Rounds half of the rest to a whole number, and keeps at least two rows or columns: 480 rows
    // of which 360 are kept give 60.5, so 60 on each side.
    return std::min(uint32_t((whole - kept + 1) / 2), leavingTwo);
  };
  if (ShapeOf(outer) < shape) {
    const uint32_t rows = margin(outer.height, outer.width / shape);
    return {0, rows, outer.width, outer.height - 2 * rows};
  }
  uint32_t columns = margin(outer.width, outer.height * shape);
  // At 854 x 480 and a shape of 4:3, 640 columns are to be kept and the margin is 107. It becomes
  // 108, which leaves 638 columns.
  if (columns % 2) columns = 2 * (columns + 1) < outer.width ? columns + 1 : columns - 1; // chroma pairs stay whole
  return {columns, 0, outer.width - 2 * columns, outer.height};
}

} // namespace

bool FrameFitter::Stretch(const FrameView& from, const FrameView& to) {
  // Another matrix means that the samples change their values, which neither a copy nor Repack and
  // Enlarge take into account.
  if (from.matrix != to.matrix) return converter.Convert(from, to);
  if (from.width != to.width || from.height != to.height) return Enlarge(from, to) || converter.Convert(from, to);
  if (PlaneKind(from) != PlaneKind(to)) return Repack(from, to) || converter.Convert(from, to);
  CopyPlanes(from, to);
  return true;
}

bool FrameFitter::FitWithBorders(const FrameView& from, double shape, const FrameView& to) {
  const Rect inner = CenteredArea(to, shape);
  if (!Stretch(from, PartOf(to, inner))) return false;
  FillBlack(to, {0, 0, to.width, inner.y});
  FillBlack(to, {0, inner.y + inner.height, to.width, inner.y});
  FillBlack(to, {0, 0, inner.x, to.height});
  FillBlack(to, {inner.x + inner.width, 0, inner.x, to.height});
  return true;
}

bool FrameFitter::Fit(const CheckedFrame& source, const FrameView& target) {
  FrameView from = source.planes;
  // Cuts the source to the target's shape, so that Stretch hardly distorts it: 1920 x 1080 for a
  // target of 640 x 480 is cut to the middle 1440 columns, from 240 on.
  if (source.scaleMode == ScaleMode::Fill)
    from = PartOf(from, OnChromaGrid(from.colorSpace, CenteredArea(from, ShapeOf(target))));
  if (source.isUpsideDown) from = UpsideDown(from);
  if (!(source.scaleMode == ScaleMode::Fit ? FitWithBorders(from, ShapeOf(from), target) : Stretch(from, target)))
    return false;
  // This comes last and takes in the borders, too: they are equally wide on both sides, so the
  // picture stays in the middle.
  if (source.isToBeMirrored) MirrorInPlace(target);
  return true;
}

bool FrameFitter::JoinEyes(const FrameView& left, const FrameView& right, StereoLayout layout,
                           const FrameView& target) {
  // Relies on the order of the enumerators: from LeftOnly on, a layout shows a single eye.
  if (layout >= StereoLayout::LeftOnly) return Stretch(layout == StereoLayout::RightOnly ? right : left, target);
  // Where one chroma row serves several rows of the picture, neighboring rows of different eyes
  // would have to share their colors.
  if (layout == StereoLayout::AlternateRows && ChromaRows(target.colorSpace) > 1) layout = StereoLayout::SideBySide;
  if (target.width % 4 || target.height % 4) CopyPlanes(left, target); // the halves may leave an edge uncovered
  const auto place = [&](const FrameView& view, Eye eye) {
    const bool keepsRows = layout == StereoLayout::AlternateRows;
    return Stretch(keepsRows ? EyeOf(view, layout, eye) : view, EyeOf(target, layout, eye));
  };
  return place(left, Eye::Left) && place(right, Eye::Right);
}

} // namespace orva
