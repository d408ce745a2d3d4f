#include "core/feed/fed_frame.h"

#include <cstdlib>

namespace orva {
namespace {

uint32_t RoundDown(uint32_t value, uint32_t unit) { return value - value % unit; }

bool DescribeWhole(const FedFrame& fed, CheckedFrame* source) {
  constexpr uint32_t LongestRow = 1 << 20;
  const ColorSpaceLayout* layout = FindColorSpace(fed.colorSpace);
  if (!fed.data || !layout || fed.scaleMode > ScaleMode::Fill) return false;
  const uint32_t fedWidth = uint32_t(std::abs(int64_t(fed.width))), height = uint32_t(std::abs(int64_t(fed.height)));
  // A packed row may end in half a pixel pair. For planar formats an odd size leaves the chroma offsets undefined.
  const bool isPacked = PlaneCount(fed.colorSpace) == 1;
  const uint32_t width = isPacked ? RoundDown(fedWidth, ChromaColumns(fed.colorSpace)) : fedWidth;
  if (!IsPackedFormat(fed.colorSpace, width, height)) return false;

  uint32_t stride = uint32_t(uint64_t(fed.length) * 2 / layout->frameHalves / height);
  if (!isPacked) stride = RoundDown(stride, ChromaColumns(fed.colorSpace));
  if (stride < fedWidth * layout->bytesPerPixel || stride > LongestRow) return false;
  *source = {.planes = PlanesInMemory(fed.colorSpace, width, height, fed.data, stride),
             .isUpsideDown = fed.height < 0,
             .isToBeMirrored = fed.width < 0,
             .scaleMode = fed.scaleMode};
  return true;
}

bool Crop(const Rect& wanted, CheckedFrame* source) {
  FrameView& planes = source->planes;
  const Rect area = OnChromaGrid(planes.colorSpace, wanted);
  if (!area.width || uint64_t(area.x) + area.width > planes.width) return false;
  if (!area.height || uint64_t(area.y) + area.height > planes.height) return false;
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
  if (layout > StereoLayout::AlternateRows || !DescribeWhole(fed, source)) return false;
  if (layout == StereoLayout::AlternateRows && ChromaRows(fed.colorSpace) > 1) return false; // the eyes share chroma
  source->planes = EyeOf(source->planes, layout, eye);
  source->isWhole = false;
  Rect crop = fed.crop;
  if (!crop.width) crop.width = source->planes.width - crop.x;
  if (!crop.height) crop.height = source->planes.height - crop.y;
  return Crop(crop, source);
}

} // namespace orva
