/*
 * Converts, swaps, resizes, rotates and warps frames that lie in the host's own buffers. Each
 * function first turns the two HostFrames into plane views and refuses bad formats, pitches and
 * overlapping memory, so the operations behind it work on checked views only. Refused arguments
 * give InvalidArgument. An operation that can't handle the pair reports Failed. Resizing, rotating
 * and warping go through ChangePixels, which may run the operation a second time to correct colors
 * near transparent pixels.
 */
#include "core/utilities/host_frame.h"

#include "core/api/status.h"
#include "core/feed/frame_fitter.h"
#include "core/frame_checks.h"
#include "primitives/prim.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace orva {
namespace {

// The result is the stride of the first plane.
uint32_t Stride(const HostFrame& frame) {
  // P010 has half as many chroma rows as luma rows, so two thirds of the pitch belong to luma:
  // 5760 gives 3840. Dividing first keeps the product within 32 bits and rounds an uneven pitch
  // down.
  if (frame.colorSpace == color::P010) return frame.pitch / 3 * 2;
  // P210 has as many chroma rows as luma rows, so half of the pitch belongs to luma: 7680 gives
  // 3840.
  if (frame.colorSpace == color::P210) return frame.pitch / 4 * 2;
  return frame.pitch;
}

bool IsValid(const HostFrame& frame) {
  // This check has to come first, because the next line dereferences the layout that is found for
  // the color space.
  if (!AreSet(frame.data) || !CheckFrameFormat(frame.colorSpace, frame.width, frame.height)) return false;
  const ColorSpaceLayout& layout = *FindColorSpace(frame.colorSpace);
  const uint64_t stride = Stride(frame);
  // Planar formats with halved chroma columns also halve the stride for their chroma rows, so an
  // odd stride can't be used.
  const bool hasHalfRows = PlaneCount(frame.colorSpace) == 3 && ChromaColumns(frame.colorSpace) == 2;
  // Strides are passed on as int, hence the limits. They are computed in 64 bits so that a huge
  // pitch can't wrap around and pass.
  const bool suits = stride >= frame.width * layout.bytesPerPixel && !(hasHalfRows && stride % 2) &&
                     stride <= INT32_MAX && stride * frame.height * layout.frameHalves / 2 <= INT32_MAX;
  return suits || Reject("a pitch of %u does not suit a frame of %u x %u in color space %08X", stride, frame.width,
                         frame.height, frame.colorSpace);
}

FrameView PlanesOf(const HostFrame& frame) {
  return PlanesInMemory(frame.colorSpace, frame.width, frame.height, frame.data, Stride(frame));
}

// Two frames may be parts of one larger frame, with rows of the one between rows of the other.
bool Overlap(const BytePlane& a, const BytePlane& b) {
  const int64_t distance = int64_t(uintptr_t(b.data) - uintptr_t(a.data));
  // From here on, a is the plane that starts at the lower address.
  if (distance < 0) return Overlap(b, a);
  // The last row counts only with its used bytes, so b may begin in the padding behind it.
  if (distance >= int64_t(a.stride) * (a.rows - 1) + a.rowBytes) return false;
  const int64_t column = distance % a.stride;
  // With equal strides, b starts at the same column in every row of a. Two halves of a frame with
  // a stride of 2560 and rows of 1280 bytes have the column 1280 and are apart, while at column
  // 1300 b would run 20 bytes into the next row of a. Different strides are taken as an overlap
  // without a closer look.
  return a.stride != b.stride || column < a.rowBytes || column + b.rowBytes > a.stride;
}

struct Pair {
  FrameView from, to;
};
std::optional<Pair> Check(const HostFrame& from, const HostFrame& to) {
  if (!IsValid(from) || !IsValid(to)) return std::nullopt;
  const Pair pair = {PlanesOf(from), PlanesOf(to)};
  // Every plane is compared with every other, since a plane of one frame may lie between the
  // planes of the other.
  for (uint32_t i = 0; i < PlaneCount(from.colorSpace); ++i)
    for (uint32_t k = 0; k < PlaneCount(to.colorSpace); ++k)
      if (Overlap(PlaneOf(pair.from, i), PlaneOf(pair.to, k))) {
        Reject("the source and the destination overlap");
        return std::nullopt;
      }
  return pair;
}

// The source must hold a frame of the destination's size.
bool Covers(const HostFrame& from, const HostFrame& to) {
  if (to.width > from.width || to.height > from.height)
    return Reject("the destination of %u x %u is larger than the source of %u x %u", to.width, to.height, from.width,
                  from.height);
  // The source is cut to the destination's size, so that size must also be possible in the
  // source's color space.
  return CheckFrameFormat(from.colorSpace, to.width, to.height);
}

bool CanBeWarped(uint32_t colorSpace) {
  // These are the color spaces that are refused.
  constexpr uint32_t others[] = {color::Y800, color::P010, color::P210, color::Y416};
  return std::ranges::find(others, colorSpace) == std::end(others) ||
         Reject("color space %08X can't be rotated or warped", colorSpace);
}

Status StatusOf(bool isDone) {
  return SuccessIf(isDone, "the operation does not support these color spaces, sizes or coordinates");
}

constexpr int Opaque = 255;

bool HasOneAlpha(const BytePlane& pixels) {
  const uint8_t first = pixels.data[3];
  for (int y = 0; y < pixels.rows; ++y) {
    const uint8_t* const row = pixels.Row(y);
    uint8_t differing = 0; // A whole row is vector code.
    // XOR leaves a bit set for any other alpha: 255 against 254 gives 1. A frame that is
    // transparent throughout has one alpha, too.
    for (int x = 0; x < pixels.rowBytes; x += 4) differing |= row[x + 3] ^ first;
    if (differing) return false;
  }
  return true;
}

FrameView WeightedByAlpha(const FrameView& from, FrameBuffer& memory) {
  // The result points into `memory`, so the caller must keep that alive. The host's source stays
  // as it is.
  const FrameView weighted = PlanesInMemory(from.colorSpace, from.width, from.height,
                                            memory.Hold(from.colorSpace, from.width, from.height).data);
  CopyPlanes(from, weighted);
  uint8_t* const end = weighted.planes[0] + FrameBytes(from.colorSpace, from.width, from.height);
  for (uint8_t* pixel = weighted.planes[0]; pixel < end; pixel += 4)
    for (int c = 0; c < 3; ++c) pixel[c] = uint8_t((pixel[c] * pixel[3] + Opaque / 2) / Opaque);
  return weighted;
}

// Whoever mixes pixels also mixes in the colors of those that can't be seen, mostly black, as a dark edge around a
// symbol. So where alpha differs, it weights the colors. What looks the same without that keeps its exact colors, and
// so do frames whose fourth byte isn't alpha.
template <class Change>
Status ChangePixels(const Pair& pair, Change change) {
  constexpr int Rounding = 2;
  const auto& [from, to] = pair;
  // The unweighted result goes straight to the host's frame. The code below only corrects single
  // colors in it.
  if (!change(from, to)) return StatusOf(false);
  if (BlueFirst(from.colorSpace) != color::Bgra32 || HasOneAlpha(PlaneOf(from, 0))) return status::Success;
  FrameBuffer memory, changedMemory;
  const FrameView changed =
      PlanesInMemory(to.colorSpace, to.width, to.height, changedMemory.Hold(to.colorSpace, to.width, to.height).data);
  if (!change(WeightedByAlpha(from, memory), changed)) return StatusOf(false);
  const BytePlane weighted = PlaneOf(changed, 0), plain = PlaneOf(to, 0);
  for (int y = 0; y < plain.rows; ++y)
    for (int x = 0; x < plain.rowBytes; ++x) {
      // x | 3 is the alpha byte of the pixel that x belongs to: 5 leads to 7.
      const int alpha = weighted.Row(y)[x | 3], seen = weighted.Row(y)[x];
      uint8_t& color = plain.Row(y)[x];
      // Take opaque white mixed half and half with transparent black. The plain result is 128 at
      // alpha 128, which shows as 64, but the weighted one shows 128. So the color becomes 128 *
      // 255 / 128 = 255, and the dark edge is gone. The minimum catches rounding: 130 at alpha 128
      // would give 258.
      if (x % 4 != 3 && std::abs(color * alpha / Opaque - seen) > Rounding)
        color = uint8_t(std::min(seen * Opaque / alpha, Opaque));
    }
  return status::Success;
}

} // namespace

Status ConvertHostFrame(const HostFrame& from, const HostFrame& to, bool mirror, bool flip) {
  std::optional<Pair> pair = Check(from, to);
  if (!pair || !Covers(from, to)) return status::InvalidArgument;
  pair->from.matrix = pair->to.matrix = Matrix::Bt601; // hosts rely on one for all sizes
  // The part is cut out before it is turned over, so a flip does not change which rows are used.
  const FrameView source = PartOf(pair->from, {0, 0, to.width, to.height});
  if (!FrameFitter().Stretch(flip ? UpsideDown(source) : source, pair->to))
    return Fail(status::Failed, "color space %08X can't be converted to %08X", from.colorSpace, to.colorSpace);
  if (mirror) MirrorInPlace(pair->to);
  return status::Success;
}

// These primitives take no negative strides, so the flip comes afterwards.
Status SwapRedAndBlue(const HostFrame& from, const HostFrame& to, bool mirror, bool flip) {
  constexpr int order[] = {2, 1, 0};
  // Equal buffers would fail the overlap test in Check, so they skip it, and the destination is
  // validated here instead.
  const bool isInPlace = from.data == to.data && from.pitch == to.pitch && IsValid(to);
  if (!(isInPlace || Check(from, to)) || !Covers(from, to)) return status::InvalidArgument;
  const BytePlane plane = PlaneOf(PlanesOf(to), 0);
  const int width = int(to.width);
  if (isInPlace)
    PrimSwapChannels8uC3I(plane.data, plane.stride, width, plane.rows, order);
  else
    PrimSwapChannels8uC3(from.data, int(from.pitch), plane.data, plane.stride, width, plane.rows, order);
  if (flip) PrimMirror8uC3I(plane.data, plane.stride, width, plane.rows, PrimMirrorTopBottom);
  if (mirror) MirrorInPlace(PlanesOf(to));
  return status::Success;
}

Status ConvertStereoFrame(const HostFrame& from, uint32_t fromLayout, const HostFrame& to, uint32_t toLayout,
                          bool swapEyes) {
  const std::optional<Pair> pair = Check(from, to);
  if (!pair ||
      !IsInRange("the stereo layout", std::max(fromLayout, toLayout), 0, uint32_t(StereoLayout::AlternateRows)))
    return status::InvalidArgument;
  if (from.colorSpace != color::Yuy2)
    return Fail(status::InvalidArgument, "the color space is %08X, not YUY2", from.colorSpace);
  const auto hasWholeEyes = [&](uint32_t layout) {
    // Each half of a YUY2 row must keep whole pairs of pixels: 1920 gives 960 and 960, but 1922
    // would give 961. The other layouts divide the rows.
    return StereoLayout(layout) == StereoLayout::SideBySide ? from.width % 4 == 0 : from.height % 2 == 0;
  };
  if (!hasWholeEyes(fromLayout) || !hasWholeEyes(toLayout))
    return Fail(status::InvalidArgument, "%u x %u can't be divided between two eyes", from.width, from.height);
  if (fromLayout == toLayout && !swapEyes) {
    CopyPlanes(pair->from, pair->to);
    return status::Success;
  }
  FrameFitter fitter;
  // Takes one eye from its place in the source and stretches it into a place of the destination,
  // which may have another shape.
  const auto move = [&](Eye eye, Eye place) {
    return fitter.Stretch(EyeOf(pair->from, StereoLayout(fromLayout), eye),
                          EyeOf(pair->to, StereoLayout(toLayout), place));
  };
  return StatusOf(move(Eye::Left, swapEyes ? Eye::Right : Eye::Left) &&
                  move(Eye::Right, swapEyes ? Eye::Left : Eye::Right));
}

Status ResizeHostFrame(const HostFrame& from, const HostFrame& to) {
  std::optional<Pair> pair = Check(from, to);
  if (!pair) return status::InvalidArgument;
  pair->to.matrix = pair->from.matrix; // the host knows what its samples mean
  return ChangePixels(*pair, RESIZE_MMX);
}

Status RotateHostFrame(const HostFrame& from, const HostFrame& to, double degrees) {
  const std::optional<Pair> pair = Check(from, to);
  if (!pair || !CanBeWarped(from.colorSpace)) return status::InvalidArgument;
  // Infinity and NaN are refused here, while any finite angle is passed on.
  if (!std::isfinite(degrees)) return Fail(status::InvalidArgument, "the angle is %f", degrees);
  // The operation is wrapped because ChangePixels may call it twice, with different frames.
  return ChangePixels(*pair,
                      [=](const auto& source, const auto& target) { return ROTATE_MMX(source, target, degrees); });
}

Status WarpHostFrame(const HostFrame& from, const HostFrame& to, const int32_t (&corners)[8]) {
  const std::optional<Pair> pair = Check(from, to);
  if (!pair || !CanBeWarped(from.colorSpace)) return status::InvalidArgument;
  return ChangePixels(*pair, [&](const auto& source, const auto& target) { return WARP_MMX(source, target, corners); });
}

} // namespace orva
