/*
 * Finds the planes of raw frames in memory and derives views of them: a part, one field, or the
 * rows in reverse. PlanesInMemory builds a view from a color space, a size and a stride, and the
 * other functions change copies of its pointers and strides. No pixel is copied, so a view is
 * valid as long as the memory that it points to.
 */
#include "engine/api/frame_view.h"

#include <utility>

namespace orva {
namespace {

constexpr ColorSpaceLayout NotRaw;

// An unknown color space gets the layout NotRaw, so callers need no check for null.
const ColorSpaceLayout& LayoutOf(uint32_t colorSpace) {
  const ColorSpaceLayout* layout = FindColorSpace(colorSpace);
  return layout ? *layout : NotRaw;
}

} // namespace

const PlaneElement& ElementOf(uint32_t colorSpace, uint32_t plane) { return LayoutOf(colorSpace).planes[plane]; }
uint32_t ChromaColumns(uint32_t colorSpace) { return LayoutOf(colorSpace).chromaColumns; }
uint32_t ChromaRows(uint32_t colorSpace) { return LayoutOf(colorSpace).chromaRows; }
uint32_t PlaneCount(uint32_t colorSpace) { return LayoutOf(colorSpace).planeCount; }

bool IsPackedFormat(uint32_t colorSpace, uint32_t width, uint32_t height) {
  const ColorSpaceLayout& layout = LayoutOf(colorSpace);
  const size_t bytes = FrameBytes(colorSpace, width, height);
  // With chroma shared by 2 columns, a width of 641 is refused, because half a sample would be
  // left over.
  return layout.planeCount && bytes && bytes <= INT32_MAX && width % layout.chromaColumns == 0 &&
         height % layout.chromaRows == 0;
}

FrameView PlanesInMemory(uint32_t colorSpace, uint32_t width, uint32_t height, const uint8_t* frame, uint32_t stride) {
  const ColorSpaceLayout& layout = LayoutOf(colorSpace);
  if (!stride) stride = width * layout.bytesPerPixel;
  FrameView view = {.colorSpace = colorSpace, .width = width, .height = height, .matrix = MatrixOfSize(width, height)};
  uint8_t* next = const_cast<uint8_t*>(frame); // one kind of view serves sources and destinations
  for (uint32_t i = 0; i < layout.planeCount; ++i) {
    const PlaneElement& plane = layout.planes[i];
    view.planes[i] = next;
    // The given stride is that of the whole pixel layout. At 1 byte per pixel, a plane with 1 byte
    // for 2 columns gets 320 of a stride of 640. The product is taken in 64 bits, before the
    // division.
    view.strides[i] = int32_t(uint64_t(stride) * plane.elementBytes / (layout.bytesPerPixel * plane.columns));
    next += size_t(view.strides[i]) * height / plane.rows;
  }
  // Views have Cb before Cr. The strides can stay, since both chroma planes have the same one.
  if (layout.hasCrFirst && layout.planeCount == 3) std::swap(view.planes[1], view.planes[2]);
  return view;
}

FrameView PackedFrame::Planes() const {
  const FrameView inMemory = PlanesInMemory(colorSpace, width, height, data);
  // Packed RGB begins with its bottom row, so the view starts at the last row in memory and has a
  // negative stride.
  FrameView view = IsPackedRgb(colorSpace) ? UpsideDown(inMemory) : inMemory;
  view.isFromRgb = isFromRgb;
  return view;
}

Rect OnChromaGrid(uint32_t colorSpace, const Rect& area) {
  const uint32_t columns = ChromaColumns(colorSpace), rows = ChromaRows(colorSpace);
  // With 2 columns to a chroma sample, x = 5 becomes 4 and a width of 7 becomes 6.
  return {area.x / columns * columns, area.y / rows * rows, area.width / columns * columns, area.height / rows * rows};
}

FrameView PartOf(const FrameView& view, const Rect& area) {
  const ColorSpaceLayout& layout = LayoutOf(view.colorSpace);
  FrameView part = view;
  part.width = area.width;
  part.height = area.height;
  for (uint32_t i = 0; i < layout.planeCount; ++i) {
    const PlaneElement& plane = layout.planes[i];
    // The divisions round down, so an area off the chroma grid would pair luma with chroma from
    // beside it: see OnChromaGrid. The bounds aren't checked here.
    part.planes[i] += ptrdiff_t(area.y / plane.rows) * part.strides[i] + area.x / plane.columns * plane.elementBytes;
  }
  return part;
}

FrameView UpsideDown(const FrameView& view) {
  FrameView turned = view;
  for (uint32_t i = 0; i < PlaneCount(view.colorSpace); ++i) {
    const BytePlane plane = PlaneOf(view, i);
    turned.planes[i] = plane.Row(plane.rows - 1);
    turned.strides[i] = -plane.stride;
  }
  return turned;
}

FrameView EverySecondRow(const FrameView& view, uint32_t firstRow) {
  FrameView field = PartOf(view, {0, firstRow, view.width, view.height / 2});
  // This has to follow PartOf, which counts firstRow in single rows. With doubled strides, row 1
  // would be row 2.
  for (int32_t& stride : field.strides) stride *= 2;
  return field;
}

BytePlane PlaneOf(const FrameView& view, uint32_t index) {
  const PlaneElement& plane = LayoutOf(view.colorSpace).planes[index];
  return {view.planes[index], view.strides[index], int(view.width * plane.elementBytes / plane.columns),
          int(view.height / plane.rows)};
}

} // namespace orva
