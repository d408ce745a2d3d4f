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
  if (frame.colorSpace == color::P010) return frame.pitch / 3 * 2;
  if (frame.colorSpace == color::P210) return frame.pitch / 4 * 2;
  return frame.pitch;
}

bool IsValid(const HostFrame& frame) {
  if (!AreSet(frame.data) || !CheckFrameFormat(frame.colorSpace, frame.width, frame.height)) return false;
  const ColorSpaceLayout& layout = *FindColorSpace(frame.colorSpace);
  const uint64_t stride = Stride(frame);
  const bool hasHalfRows = PlaneCount(frame.colorSpace) == 3 && ChromaColumns(frame.colorSpace) == 2;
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
  if (distance < 0) return Overlap(b, a);
  if (distance >= int64_t(a.stride) * (a.rows - 1) + a.rowBytes) return false;
  const int64_t column = distance % a.stride;
  return a.stride != b.stride || column < a.rowBytes || column + b.rowBytes > a.stride;
}

struct Pair {
  FrameView from, to;
};
std::optional<Pair> Check(const HostFrame& from, const HostFrame& to) {
  if (!IsValid(from) || !IsValid(to)) return std::nullopt;
  const Pair pair = {PlanesOf(from), PlanesOf(to)};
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
  return CheckFrameFormat(from.colorSpace, to.width, to.height);
}

bool CanBeWarped(uint32_t colorSpace) {
  constexpr uint32_t others[] = {color::Y800, color::P010, color::P210, color::Y416};
  return std::ranges::find(others, colorSpace) == std::end(others) ||
         Reject("color space %08X can't be rotated or warped", colorSpace);
}

Status StatusOf(bool isDone) {
  return SuccessIf(isDone, "the operation does not support these color spaces, sizes or coordinates");
}

} // namespace

Status ConvertHostFrame(const HostFrame& from, const HostFrame& to, bool mirror, bool flip) {
  std::optional<Pair> pair = Check(from, to);
  if (!pair || !Covers(from, to)) return status::InvalidArgument;
  pair->from.matrix = pair->to.matrix = Matrix::Bt601; // hosts rely on one for all sizes
  const FrameView source = PartOf(pair->from, {0, 0, to.width, to.height});
  if (!FrameFitter().Stretch(flip ? UpsideDown(source) : source, pair->to))
    return Fail(status::Failed, "color space %08X can't be converted to %08X", from.colorSpace, to.colorSpace);
  if (mirror) MirrorInPlace(pair->to);
  return status::Success;
}

// These primitives take no negative strides, so the flip comes afterwards.
Status SwapRedAndBlue(const HostFrame& from, const HostFrame& to, bool mirror, bool flip) {
  constexpr int order[] = {2, 1, 0};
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
    return StereoLayout(layout) == StereoLayout::SideBySide ? from.width % 4 == 0 : from.height % 2 == 0;
  };
  if (!hasWholeEyes(fromLayout) || !hasWholeEyes(toLayout))
    return Fail(status::InvalidArgument, "%u x %u can't be divided between two eyes", from.width, from.height);
  if (fromLayout == toLayout && !swapEyes) {
    CopyPlanes(pair->from, pair->to);
    return status::Success;
  }
  FrameFitter fitter;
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
  return StatusOf(RESIZE_MMX(pair->from, pair->to));
}

Status RotateHostFrame(const HostFrame& from, const HostFrame& to, double degrees) {
  const std::optional<Pair> pair = Check(from, to);
  if (!pair || !CanBeWarped(from.colorSpace)) return status::InvalidArgument;
  if (!std::isfinite(degrees)) return Fail(status::InvalidArgument, "the angle is %f", degrees);
  return StatusOf(ROTATE_MMX(pair->from, pair->to, degrees));
}

Status WarpHostFrame(const HostFrame& from, const HostFrame& to, const int32_t (&corners)[8]) {
  const std::optional<Pair> pair = Check(from, to);
  if (!pair || !CanBeWarped(from.colorSpace)) return status::InvalidArgument;
  return StatusOf(WARP_MMX(pair->from, pair->to, corners));
}

} // namespace orva
