/*
 * Changes pictures in the host's memory and answers with bare status codes. The public functions
 * describe both buffers as planes, and Check returns nothing if a description is unsound or the
 * two share memory, which becomes InvalidArgument. After that, PictureFitter, the primitives or
 * the MMX functions do the work, and their failure becomes Failed. Nothing is kept between calls.
 */
#include "core/utilities/host_picture.h"

#include "core/media/picture_fitter.h"
#include "core/status.h"
#include "primitives/prim.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace orva {
namespace {

// Of the first plane.
uint32_t RowStep(const HostPicture& picture) {
  // A P010 picture of 1280 columns comes with a pitch of 3840, of which 2560 bytes are the step
  // between luma rows.
  if (picture.colourSpace == colour::P010) return picture.pitch / 3 * 2;
  // For P210, the same 1280 columns come with a pitch of 5120, and half of it is luma.
  if (picture.colourSpace == colour::P210) return picture.pitch / 4 * 2;
  return picture.pitch;
}

bool IsSound(const HostPicture& picture) {
  // An unknown colour space must be refused here, since its layout is dereferenced right after
  // this.
  if (!picture.data || !IsPictureFormat(picture.colourSpace, picture.width, picture.height)) return false;
  const ColourSpaceLayout& layout = *FindColourSpace(picture.colourSpace);
  const uint64_t step = RowStep(picture);
  const bool hasHalfRows = PlaneCount(picture.colourSpace) == 3 && ChromaColumns(picture.colourSpace) == 2;
  // A step may be larger than a row, but not smaller. For three planes with halved columns, it
  // must be even, so a YV12 picture of 1366 columns can have a step of 1368, but not 1367.
  return step >= picture.width * layout.bytesPerPixel && !(hasHalfRows && step % 2) && step <= INT32_MAX &&
         step * picture.height * layout.frameHalves / 2 <= INT32_MAX;
}

PicturePlanes PlanesOf(const HostPicture& picture) {
  return PlanesInMemory(picture.colourSpace, picture.width, picture.height, picture.data, RowStep(picture));
}

// Two pictures may be parts of one larger picture, with rows of the one between rows of the other.
bool Overlap(const BytePlane& a, const BytePlane& b) {
  const int64_t distance = int64_t(uintptr_t(b.data) - uintptr_t(a.data));
  if (distance < 0) return Overlap(b, a);
  // Behind the last used byte of a, nothing can overlap. With a step of 4096 and 1080 rows of 3840
  // bytes, that is at 4096 * 1079 + 3840 = 4423424.
  if (distance >= int64_t(a.step) * (a.rows - 1) + a.rowBytes) return false;
  const int64_t column = distance % a.step;
  // Equal steps let the rows interleave if b fits into the gap that a leaves in each step. With a
  // step of 4096 and 2048 bytes in both rows, only the column 2048 fits. Unequal steps are
  // refused, as no single column describes them.
  return a.step != b.step || column < a.rowBytes || column + b.rowBytes > a.step;
}

struct Pair {
  PicturePlanes from, to;
};
std::optional<Pair> Check(const HostPicture& from, const HostPicture& to) {
  if (!IsSound(from) || !IsSound(to)) return std::nullopt;
  const Pair pair = {PlanesOf(from), PlanesOf(to)};
  for (uint32_t i = 0; i < PlaneCount(from.colourSpace); ++i)
    for (uint32_t k = 0; k < PlaneCount(to.colourSpace); ++k)
      if (Overlap(PlaneOf(pair.from, i), PlaneOf(pair.to, k))) return std::nullopt;
  return pair;
}

// The source holds a picture of the destination's size.
bool Covers(const HostPicture& from, const HostPicture& to) {
  // The last condition concerns the part that is cut out of the source, which must be a possible
  // picture itself.
  return to.width <= from.width && to.height <= from.height && IsPictureFormat(from.colourSpace, to.width, to.height);
}

bool CanBeWarped(uint32_t colourSpace) {
  // The list names what can't be warped. Other colour spaces are left to the operation, which may
  // still fail.
  constexpr uint32_t others[] = {colour::Y800, colour::P010, colour::P210, colour::Y416};
  return std::ranges::find(others, colourSpace) == std::end(others);
}

uint32_t StatusOf(bool isDone) { return isDone ? status::Success : status::Failed; }

} // namespace

uint32_t ConvertHostPicture(const HostPicture& from, const HostPicture& to, bool mirror, bool flip) {
  const std::optional<Pair> pair = Check(from, to);
  if (!pair || !Covers(from, to)) return status::InvalidArgument;
  // Cutting comes before turning over, so the destination shows the source's top rows with flip as
  // well as without.
  const PicturePlanes source = PartOf(pair->from, {0, 0, to.width, to.height});
  if (!PictureFitter().Stretch(flip ? UpsideDown(source) : source, pair->to)) return status::Failed;
  if (mirror) MirrorInPlace(pair->to);
  return status::Success;
}

// These primitives take no negative steps, so the flip comes afterwards.
uint32_t SwapRedAndBlue(const HostPicture& from, const HostPicture& to, bool mirror, bool flip) {
  constexpr int order[] = {2, 1, 0};
  // Without this case, Check would refuse a swap in place. If the destination is smaller, only the
  // top left part of the buffer changes.
  const bool isInPlace = from.data == to.data && from.pitch == to.pitch && IsSound(to);
  if (!(isInPlace || Check(from, to)) || !Covers(from, to)) return status::InvalidArgument;
  const BytePlane plane = PlaneOf(PlanesOf(to), 0);
  const int width = int(to.width);
  if (isInPlace)
    PrimSwapChannels8uC3I(plane.data, plane.step, width, plane.rows, order);
  else
    PrimSwapChannels8uC3(from.data, int(from.pitch), plane.data, plane.step, width, plane.rows, order);
  if (flip) PrimMirror8uC3I(plane.data, plane.step, width, plane.rows, PrimMirrorTopBottom);
  if (mirror) MirrorInPlace(PlanesOf(to));
  return status::Success;
}

uint32_t ConvertStereoPicture(const HostPicture& from, uint32_t fromLayout, const HostPicture& to, uint32_t toLayout,
                              bool swapEyes) {
  const std::optional<Pair> pair = Check(from, to);
  // The layouts are compared as numbers before they are cast, so that no value beyond the
  // enumeration gets through.
  if (!pair || from.colourSpace != colour::Yuy2 ||
      std::max(fromLayout, toLayout) > uint32_t(StereoLayout::AlternateRows))
    return status::InvalidArgument;
  // A plain copy needs no division between the eyes. It comes before that check and so also takes
  // sizes such as 1922 x 1081.
  if (fromLayout == toLayout && !swapEyes) {
    CopyPlanes(pair->from, pair->to);
    return status::Success;
  }
  const auto hasWholeEyes = [&](uint32_t layout) {
    return StereoLayout(layout) == StereoLayout::SideBySide ? from.width % 4 == 0 : from.height % 2 == 0;
  };
  if (!hasWholeEyes(fromLayout) || !hasWholeEyes(toLayout)) return status::InvalidArgument;
  PictureFitter fitter;
  const auto move = [&](Eye eye, Eye place) {
    return fitter.Stretch(EyeOf(pair->from, StereoLayout(fromLayout), eye),
                          EyeOf(pair->to, StereoLayout(toLayout), place));
  };
  // The second eye is not moved if the first one fails. The destination may then hold only a part
  // of the result.
  return StatusOf(move(Eye::Left, swapEyes ? Eye::Right : Eye::Left) &&
                  move(Eye::Right, swapEyes ? Eye::Left : Eye::Right));
}

uint32_t ResizeHostPicture(const HostPicture& from, const HostPicture& to) {
  const std::optional<Pair> pair = Check(from, to);
  // Any sound pair that doesn't overlap is tried. Whether its colour spaces and sizes can be
  // resized is decided by the result of the call.
  return pair ? StatusOf(RESIZE_MMX(pair->from, pair->to)) : status::InvalidArgument;
}

uint32_t RotateHostPicture(const HostPicture& from, const HostPicture& to, double degrees) {
  const std::optional<Pair> pair = Check(from, to);
  // An angle that is infinite or NaN is an invalid argument, not a failed operation.
  if (!pair || !CanBeWarped(from.colourSpace) || !std::isfinite(degrees)) return status::InvalidArgument;
  return StatusOf(ROTATE_MMX(pair->from, pair->to, degrees));
}

// The reference to an array makes the compiler insist on exactly eight numbers. Their values are
// not checked before the call.
uint32_t WarpHostPicture(const HostPicture& from, const HostPicture& to, const int32_t (&corners)[8]) {
  const std::optional<Pair> pair = Check(from, to);
  if (!pair || !CanBeWarped(from.colourSpace)) return status::InvalidArgument;
  return StatusOf(WARP_MMX(pair->from, pair->to, corners));
}

} // namespace orva
