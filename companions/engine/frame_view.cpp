/*
 * Describes how the pixels of raw formats lie in memory, and makes views that point into the
 * caller's buffer without copying a pixel. One table holds the facts that the functions work from.
 * PlanesInMemory turns a frame's address into plane pointers and strides, and the functions after
 * it crop, flip or thin out such a view by changing its pointers, strides and size alone. So their
 * results can be fed into each other, but are good only as long as the buffer is.
 */
#include "companions/engine/frame_view.h"

#include <algorithm>
#include <iterator>

namespace orva {
namespace {

struct Layout {
  uint32_t colorSpace;
  // How many pixels share a chroma sample, which may differ from the columns of a plane: Yuy2 has
  // 2 bytes for each pixel, yet two pixels share their chroma.
  uint32_t chromaColumns, chromaRows;
  uint32_t planeCount;
  PlaneElement planes[3]; // in the order Y, Cb, Cr
  bool hasCrFirst = false;
};

constexpr PlaneElement Luma8 = {1}, Luma16 = {2}, Chroma420 = {1, 2, 2, 0x80}, Chroma444 = {1, 1, 1, 0x80};
constexpr Layout layouts[] = {
    {color::Rgb24, 1, 1, 1, {{3}}},
    {color::Bgr24, 1, 1, 1, {{3}}},
    {color::Rgba32, 1, 1, 1, {{4, 1, 1, 0xFF000000}}},
    {color::Bgra32, 1, 1, 1, {{4, 1, 1, 0xFF000000}}},
    {color::Yuy2, 2, 1, 1, {{2, 1, 1, 0x8000}}},
    {color::Uyvy, 2, 1, 1, {{2, 1, 1, 0x0080}}},
    {color::Yv12, 2, 2, 3, {Luma8, Chroma420, Chroma420}, true},
    {color::I420, 2, 2, 3, {Luma8, Chroma420, Chroma420}},
    {color::Nv12, 2, 2, 2, {Luma8, {2, 2, 2, 0x8080}}},
    {color::Yv24, 1, 1, 3, {Luma8, Chroma444, Chroma444}, true},
    {color::Y800, 1, 1, 1, {Luma8}},
    {color::P010, 2, 2, 2, {Luma16, {4, 2, 2, 0x80008000}}},
    {color::P210, 2, 1, 2, {Luma16, {4, 2, 1, 0x80008000}}},
    {color::Y416, 1, 1, 1, {{8, 1, 1, 0xFFFF'8000'0000'8000}}},
};
// For a format that isn't in the table: loops over its planes do nothing, and the ones keep
// OnChromaGrid from dividing by zero.
constexpr Layout NotRaw = {0, 1, 1, 0, {}};

const Layout& LayoutOf(uint32_t colorSpace) {
  const auto found = std::ranges::find(layouts, colorSpace, &Layout::colorSpace);
  return found == std::end(layouts) ? NotRaw : *found;
}

} // namespace

const PlaneElement& ElementOf(uint32_t colorSpace, uint32_t plane) { return LayoutOf(colorSpace).planes[plane]; }
uint32_t ChromaColumns(uint32_t colorSpace) { return LayoutOf(colorSpace).chromaColumns; }
uint32_t ChromaRows(uint32_t colorSpace) { return LayoutOf(colorSpace).chromaRows; }
uint32_t PlaneCount(uint32_t colorSpace) { return LayoutOf(colorSpace).planeCount; }

bool IsPackedFormat(uint32_t colorSpace, uint32_t width, uint32_t height) {
  const Layout& layout = LayoutOf(colorSpace);
  const size_t bytes = FrameBytes(colorSpace, width, height);
  return layout.planeCount && bytes && bytes <= INT32_MAX && width % layout.chromaColumns == 0 &&
         height % layout.chromaRows == 0;
}

FrameView PlanesInMemory(uint32_t colorSpace, uint32_t width, uint32_t height, const uint8_t* frame, uint32_t stride) {
  const Layout& layout = LayoutOf(colorSpace);
  const uint32_t pixelBytes = layout.planes[0].elementBytes;
  if (!stride) stride = width * pixelBytes;
  FrameView view = {.colorSpace = colorSpace, .width = width, .height = height, .matrix = MatrixOfSize(width, height)};
  uint8_t* next = const_cast<uint8_t*>(frame); // one kind of view serves sources and destinations
  for (uint32_t i = 0; i < layout.planeCount; ++i) {
    const PlaneElement& plane = layout.planes[i];
    view.planes[i] = next;
    // `stride` is that of the first plane. With 1920 bytes there, a chroma row of I420 takes 1920
    // * 1 / (1 * 2) = 960, and one of Nv12 1920 * 2 / (1 * 2) = 1920.
    view.strides[i] = int32_t(uint64_t(stride) * plane.elementBytes / (pixelBytes * plane.columns));
    next += size_t(view.strides[i]) * (height / plane.rows);
  }
  // The view has Cb before Cr whatever the order in memory. The strides can stay, as both planes
  // have the same element.
  if (layout.hasCrFirst) std::swap(view.planes[1], view.planes[2]);
  return view;
}

FrameView PackedFrame::Planes() const {
  const FrameView inMemory = PlanesInMemory(colorSpace, width, height, data);
  FrameView view = IsPackedRgb(colorSpace) ? UpsideDown(inMemory) : inMemory;
  view.isFromRgb = isFromRgb;
  return view;
}

// Rounds each number down by itself: in I420, {5, 3, 101, 51} becomes {4, 2, 100, 50}.
Rect OnChromaGrid(uint32_t colorSpace, const Rect& area) {
  const uint32_t columns = ChromaColumns(colorSpace), rows = ChromaRows(colorSpace);
  return {area.x / columns * columns, area.y / rows * rows, area.width / columns * columns, area.height / rows * rows};
}

// The area must lie on the chroma grid, or chroma shifts against luma. The matrix stays that of
// the whole frame, whatever the size of the part.
FrameView PartOf(const FrameView& view, const Rect& area) {
  const Layout& layout = LayoutOf(view.colorSpace);
  FrameView part = view;
  part.width = area.width;
  part.height = area.height;
  for (uint32_t i = 0; i < layout.planeCount; ++i) {
    const PlaneElement& plane = layout.planes[i];
    // Signed, since the strides of a view that is upside down are negative.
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
  // Only now, as PartOf has to step to the first row by the single stride.
  for (int32_t& stride : field.strides) stride *= 2;
  return field;
}

BytePlane PlaneOf(const FrameView& view, uint32_t index) {
  const PlaneElement& plane = LayoutOf(view.colorSpace).planes[index];
  return {view.planes[index], view.strides[index], int(view.width / plane.columns * plane.elementBytes),
          int(view.height / plane.rows)};
}

} // namespace orva
