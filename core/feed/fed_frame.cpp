#include "core/feed/fed_frame.h"

#include "core/frame_checks.h"

#include <cstdlib>

namespace orva {
namespace {

uint32_t RoundDown(uint32_t value, uint32_t unit) { return value - value % unit; }

// GStreamer pads the rows of each plane on their own, and so does libav on request. Where the chroma then has more than
// half the stride of the luma, the length tells it from every frame of one stride.
bool HasPlanesPaddedTo(uint32_t alignment, uint32_t length, FrameView& frame) {
  const auto padded = [&](uint32_t bytes) { return (bytes + alignment - 1) / alignment * alignment; };
  const uint32_t luma = padded(frame.width), chroma = padded(frame.width / 2);
  if (luma == 2 * chroma || length != (luma + chroma) * frame.height) return false;
  uint8_t* const firstChroma = frame.planes[0] + size_t(luma) * frame.height;
  const bool isCbFirst = frame.planes[1] < frame.planes[2];
  frame.strides[0] = int32_t(luma);
  frame.strides[1] = frame.strides[2] = int32_t(chroma);
  frame.planes[isCbFirst ? 1 : 2] = firstChroma;
  frame.planes[isCbFirst ? 2 : 1] = firstChroma + size_t(chroma) * (frame.height / 2);
  return true;
}

bool DescribeWhole(const FedFrame& fed, CheckedFrame* source) {
  constexpr uint32_t LongestRow = 1 << 20;
  const ColorSpaceLayout* layout = FindColorSpace(fed.colorSpace);
  if (!AreSet(fed.data) || !IsInRange("the scale mode", uint32_t(fed.scaleMode), 0, uint32_t(ScaleMode::Fill)))
    return false;
  const uint32_t fedWidth = uint32_t(std::abs(int64_t(fed.width))), height = uint32_t(std::abs(int64_t(fed.height)));
  // A packed row may end in half a pixel pair. For planar formats an odd size leaves the chroma offsets undefined.
  const bool isPacked = PlaneCount(fed.colorSpace) == 1;
  const uint32_t width = isPacked ? RoundDown(fedWidth, ChromaColumns(fed.colorSpace)) : fedWidth;
  if (!CheckFrameFormat(fed.colorSpace, width, height)) return false;

  uint32_t stride = uint32_t(uint64_t(fed.length) * 2 / layout->frameHalves / height);
  if (!isPacked) stride = RoundDown(stride, ChromaColumns(fed.colorSpace));
  if (stride < fedWidth * layout->bytesPerPixel || stride > LongestRow)
    return Reject("length %u gives a frame of %u x %u a stride of %u bytes, not %u..%u", fed.length, fedWidth, height,
                  stride, fedWidth * layout->bytesPerPixel, LongestRow);
  *source = {.planes = PlanesInMemory(fed.colorSpace, width, height, fed.data, stride),
             .isUpsideDown = fed.height < 0,
             .isToBeMirrored = fed.width < 0,
             .scaleMode = fed.scaleMode};
  if (PlaneCount(fed.colorSpace) == 3 && ChromaColumns(fed.colorSpace) == 2)
    for (const uint32_t alignment : {4u, 8u, 16u, 32u, 64u})
      source->isWhole &= !HasPlanesPaddedTo(alignment, fed.length, source->planes);
  return true;
}

bool Crop(const Rect& wanted, CheckedFrame* source) {
  FrameView& planes = source->planes;
  const Rect area = OnChromaGrid(planes.colorSpace, wanted);
  if (area.IsEmpty() || uint64_t(area.x) + area.width > planes.width || uint64_t(area.y) + area.height > planes.height)
    return RejectCrop(wanted, planes.width, planes.height);
  source->isWhole &= area.width == planes.width && area.height == planes.height;
  planes = PartOf(planes, area);
  return true;
}

} // namespace

FrameView EyeOf(const FrameView& pair, StereoLayout layout, Eye eye) {
  const uint32_t index = uint32_t(eye);
  if (layout == StereoLayout::AlternateRows) return EverySecondRow(pair, index);
  const Rect half = layout == StereoLayout::SideBySide
                        ? Rect{index * (pair.width / 2), 0, pair.width / 2, pair.height}
                        : Rect{0, index * (pair.height / 2), pair.width, pair.height / 2};
  return PartOf(pair, OnChromaGrid(pair.colorSpace, half));
}

bool CheckFedFrame(const FedFrame& fed, CheckedFrame* source) {
  return DescribeWhole(fed, source) && (!fed.crop.width || !fed.crop.height || Crop(fed.crop, source));
}

bool CheckFedEye(const FedFrame& fed, StereoLayout layout, Eye eye, CheckedFrame* source) {
  if (!IsInRange("the stereo layout", uint32_t(layout), 0, uint32_t(StereoLayout::AlternateRows)) ||
      !DescribeWhole(fed, source))
    return false;
  if (layout == StereoLayout::AlternateRows && ChromaRows(fed.colorSpace) > 1)
    return Reject("in color space %08X alternate rows share their chroma, so they can't be two eyes", fed.colorSpace);
  source->planes = source->isUpsideDown ? UpsideDown(EyeOf(UpsideDown(source->planes), layout, eye))
                                        : EyeOf(source->planes, layout, eye);
  source->isWhole = false;
  Rect crop = fed.crop;
  if (!crop.width) crop.width = source->planes.width - crop.x;
  if (!crop.height) crop.height = source->planes.height - crop.y;
  return Crop(crop, source);
}

} // namespace orva
