/*
 * Turns the numbers of a fed picture into views of the host's memory, copying no pixels.
 * DescribeWhole checks format and length and derives the row step, then Crop narrows the planes;
 * for one eye of a pair, EyeOf narrows them in between. The order matters, since a crop is
 * measured against the planes that the step before left. A failing crop leaves source already
 * written, so its content counts only after true.
 */
#include "core/media/fed_picture.h"

#include <cstdlib>

namespace orva {
namespace {

uint32_t RoundDown(uint32_t value, uint32_t unit) { return value - value % unit; }

bool DescribeWhole(const FedPicture& fed, SourcePicture* source) {
  constexpr uint32_t LongestRow = 1 << 20;
  const ColourSpaceLayout* layout = FindColourSpace(fed.colourSpace);
  if (!fed.data || !layout || fed.scaleMode > ScaleMode::Fill) return false;
  // Widened to 64 bits first, as the absolute value of -2147483648 has no place in 32 signed bits.
  const uint32_t fedWidth = uint32_t(std::abs(int64_t(fed.width))), height = uint32_t(std::abs(int64_t(fed.height)));
  // A packed row may end in half a pair of pixels. Where chroma planes lie behind an odd size, nobody can tell.
  const bool isPacked = PlaneCount(fed.colourSpace) == 1;
  const uint32_t width = isPacked ? RoundDown(fedWidth, ChromaColumns(fed.colourSpace)) : fedWidth;
  if (!IsPictureFormat(fed.colourSpace, width, height)) return false;

  // With frameHalves 3, a length of 3110400 and a height of 1080 give 6220800 / 3 / 1080 = 1920. A
  // longer buffer is therefore read as one with padded rows. The check above must come first,
  // because it refuses an empty frame and the height divides here.
  uint32_t rowStep = uint32_t(uint64_t(fed.length) * 2 / layout->frameHalves / height);
  if (!isPacked) rowStep = RoundDown(rowStep, ChromaColumns(fed.colourSpace));
  if (rowStep < fedWidth * layout->bytesPerPixel || rowStep > LongestRow) return false;
  *source = {.planes = PlanesInMemory(fed.colourSpace, width, height, fed.data, rowStep),
             .isUpsideDown = fed.height < 0,
             .isToBeMirrored = fed.width < 0,
             .scaleMode = fed.scaleMode};
  return true;
}

bool Crop(const PictureCrop& wanted, SourcePicture* source) {
  PicturePlanes& planes = source->planes;
  const PictureCrop area = OnChromaGrid(planes.colourSpace, wanted);
  if (!area.width || uint64_t(area.x) + area.width > planes.width) return false;
  if (!area.height || uint64_t(area.y) + area.height > planes.height) return false;
  source->isWhole &= area.width == planes.width && area.height == planes.height;
  planes = PartOf(planes, area);
  return true;
}

} // namespace

PictureCrop OnChromaGrid(uint32_t colourSpace, const PictureCrop& area) {
  const uint32_t columns = ChromaColumns(colourSpace), rows = ChromaRows(colourSpace);
  return {RoundDown(area.x, columns), RoundDown(area.y, rows), RoundDown(area.width, columns),
          RoundDown(area.height, rows)};
}

PicturePlanes EyeOf(const PicturePlanes& pair, StereoLayout layout, Eye eye) {
  const uint32_t index = uint32_t(eye);
  if (layout == StereoLayout::AlternateRows) return EverySecondRow(pair, index);
  const PictureCrop half = layout == StereoLayout::SideBySide
                               ? PictureCrop{index * (pair.width / 2), 0, pair.width / 2, pair.height}
                               : PictureCrop{0, index * (pair.height / 2), pair.width, pair.height / 2};
  return PartOf(pair, OnChromaGrid(pair.colourSpace, half));
}

bool CheckFedPicture(const FedPicture& fed, SourcePicture* source) {
  return DescribeWhole(fed, source) && (!fed.crop.width || !fed.crop.height || Crop(fed.crop, source));
}

bool CheckFedEye(const FedPicture& fed, StereoLayout layout, Eye eye, SourcePicture* source) {
  if (layout > StereoLayout::AlternateRows || !DescribeWhole(fed, source)) return false;
  if (layout == StereoLayout::AlternateRows && ChromaRows(fed.colourSpace) > 1) return false; // the eyes share chroma
  source->planes = EyeOf(source->planes, layout, eye);
  source->isWhole = false;
  PictureCrop crop = fed.crop;
  // An x beyond the eye wraps round, and Crop refuses the result: an eye of 960 and an x of 1000
  // give a width of 4294967256, and the 64-bit sum 4294968256 is past 960.
  if (!crop.width) crop.width = source->planes.width - crop.x;
  if (!crop.height) crop.height = source->planes.height - crop.y;
  return Crop(crop, source);
}

} // namespace orva
