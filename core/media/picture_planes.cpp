/*
 * Finds the planes of a raw frame from one table of layouts and works on them through views that
 * own no memory. PlanesInMemory makes a view from a pointer and a row step; PartOf, UpsideDown and
 * EverySecondRow derive others by changing pointers, steps and sizes, so writing through one
 * changes the frame beneath. PlaneOf then gives the byte rows that copying, filling and mirroring
 * go through. Areas and plane indexes are not checked here, so they must fit before they arrive.
 */
#include "core/media/picture_planes.h"

#include "primitives/prim.h"

#include <algorithm>
#include <cstring>

namespace orva {
namespace {

struct Plane {
  uint32_t elementBytes = 0;      // what belongs to one place: a sample, a chroma pair or a packed pixel
  uint32_t columns = 1, rows = 1; // pixels that share an element
  uint64_t black = 0;             // the bytes of a black element, the first one lowest
};

// chromaColumns and chromaRows bind the size of a whole picture, while a plane's columns and rows
// place its elements. They differ for YUY2: its element is one pixel of 2 bytes, yet the width
// must be even because two pixels share Cb and Cr.
struct Layout {
  uint32_t colourSpace;
  uint32_t chromaColumns, chromaRows;
  uint32_t planeCount;
  Plane planes[3]; // in the order Y, Cb, Cr
  bool hasCrFirst = false;
};

constexpr Plane Luma8 = {1}, Luma16 = {2}, Chroma420 = {1, 2, 2, 0x80}, Chroma444 = {1, 1, 1, 0x80};
constexpr Layout layouts[] = {
    {colour::Rgb24, 1, 1, 1, {{3}}},
    {colour::Bgr24, 1, 1, 1, {{3}}},
    {colour::Rgba32, 1, 1, 1, {{4, 1, 1, 0xFF000000}}},
    {colour::Bgra32, 1, 1, 1, {{4, 1, 1, 0xFF000000}}},
    {colour::Yuy2, 2, 1, 1, {{2, 1, 1, 0x8000}}},
    {colour::Uyvy, 2, 1, 1, {{2, 1, 1, 0x0080}}},
    {colour::Yv12, 2, 2, 3, {Luma8, Chroma420, Chroma420}, true},
    {colour::I420, 2, 2, 3, {Luma8, Chroma420, Chroma420}},
    {colour::Nv12, 2, 2, 2, {Luma8, {2, 2, 2, 0x8080}}},
    {colour::Yv24, 1, 1, 3, {Luma8, Chroma444, Chroma444}, true},
    {colour::Y800, 1, 1, 1, {Luma8}},
    {colour::P010, 2, 2, 2, {Luma16, {4, 2, 2, 0x80008000}}},
    {colour::P210, 2, 1, 2, {Luma16, {4, 2, 1, 0x80008000}}},
    {colour::Y416, 1, 1, 1, {{8, 1, 1, 0xFFFF'8000'0000'8000}}},
};
// Stands for unknown colour spaces. Its ones keep divisions by the chroma grid valid, and its
// plane count of 0 makes the loops over planes do nothing.
constexpr Layout NotRaw = {0, 1, 1, 0, {}};

const Layout& LayoutOf(uint32_t colourSpace) {
  const auto found = std::ranges::find(layouts, colourSpace, &Layout::colourSpace);
  return found == std::end(layouts) ? NotRaw : *found;
}

uint8_t* Row(const BytePlane& plane, int row) { return plane.data + ptrdiff_t(row) * plane.step; }

template <size_t ElementBytes>
void MirrorWideElements(const BytePlane& plane) {
  struct Element {
    uint8_t bytes[ElementBytes];
  };
  for (int row = 0; row < plane.rows; ++row) {
    Element* const first = reinterpret_cast<Element*>(Row(plane, row));
    std::reverse(first, first + plane.rowBytes / ElementBytes);
  }
}

// Picks the kernel by element size; sizes other than these five leave the plane as it is. An NV12
// chroma pair counts as one 2-byte element, so Cb stays before Cr.
void MirrorPlane(const BytePlane& plane, uint32_t elementBytes) {
  const int elements = plane.rowBytes / int(elementBytes);
  if (elementBytes == 1) PrimMirror8uC1I(plane.data, plane.step, elements, plane.rows, PrimMirrorLeftRight);
  if (elementBytes == 2) PrimMirror16uC1I(plane.data, plane.step, elements, plane.rows, PrimMirrorLeftRight);
  if (elementBytes == 3) PrimMirror8uC3I(plane.data, plane.step, elements, plane.rows, PrimMirrorLeftRight);
  if (elementBytes == 4) MirrorWideElements<4>(plane);
  if (elementBytes == 8) MirrorWideElements<8>(plane);
}

} // namespace

uint32_t ChromaColumns(uint32_t colourSpace) { return LayoutOf(colourSpace).chromaColumns; }
uint32_t ChromaRows(uint32_t colourSpace) { return LayoutOf(colourSpace).chromaRows; }
uint32_t PlaneCount(uint32_t colourSpace) { return LayoutOf(colourSpace).planeCount; }

bool IsPictureFormat(uint32_t colourSpace, uint32_t width, uint32_t height) {
  const Layout& layout = LayoutOf(colourSpace);
  const size_t bytes = FrameBytes(colourSpace, width, height);
  return layout.planeCount && bytes && bytes <= INT32_MAX && width % layout.chromaColumns == 0 &&
         height % layout.chromaRows == 0;
}

PicturePlanes PlanesInMemory(uint32_t colourSpace, uint32_t width, uint32_t height, const uint8_t* frame,
                             uint32_t rowStep) {
  const Layout& layout = LayoutOf(colourSpace);
  const uint32_t pixelBytes = layout.planes[0].elementBytes;
  if (!rowStep) rowStep = width * pixelBytes;
  PicturePlanes picture = {colourSpace, width, height};
  uint8_t* next = const_cast<uint8_t*>(frame); // one kind of view serves sources and destinations
  for (uint32_t i = 0; i < layout.planeCount; ++i) {
    const Plane& plane = layout.planes[i];
    picture.planes[i] = next;
    // For a luma step of 1920, a chroma plane of I420 gets 1920 * 1 / (1 * 2) = 960, and that of
    // NV12 gets 1920 * 2 / (1 * 2) = 1920.
    picture.steps[i] = int32_t(uint64_t(rowStep) * plane.elementBytes / (pixelBytes * plane.columns));
    next += size_t(picture.steps[i]) * (height / plane.rows);
  }
  // The planes were found in memory order; after the swap, index 1 means Cb and index 2 means Cr
  // for YV12 and YV24 too.
  if (layout.hasCrFirst) std::swap(picture.planes[1], picture.planes[2]);
  return picture;
}

PicturePlanes PackedPicture::Planes() const {
  const PicturePlanes inMemory = PlanesInMemory(colourSpace, width, height, data);
  return IsPackedRgb(colourSpace) ? UpsideDown(inMemory) : inMemory;
}

PackedPicture PictureBuffer::Hold(uint32_t colourSpace, uint32_t width, uint32_t height) {
  constexpr size_t Alignment = 64; // scalers are fastest on whole vectors, and may touch one behind the last pixel
  const size_t bytes = FrameBytes(colourSpace, width, height) + 2 * Alignment;
  // Growing frees the old memory, so a picture from an earlier Hold then dangles; without growth,
  // the new picture shares its bytes.
  if (bytes > room) {
    memory = std::make_unique_for_overwrite<uint8_t[]>(bytes);
    room = bytes;
  }
  const size_t lead = -reinterpret_cast<uintptr_t>(memory.get()) % Alignment;
  return {colourSpace, width, height, memory.get() + lead};
}

PicturePlanes PartOf(const PicturePlanes& picture, const PictureCrop& area) {
  const Layout& layout = LayoutOf(picture.colourSpace);
  PicturePlanes part = picture;
  part.width = area.width;
  part.height = area.height;
  for (uint32_t i = 0; i < layout.planeCount; ++i) {
    const Plane& plane = layout.planes[i];
    // An area at x 10, y 4 starts in NV12 chroma 2 rows down and 10 / 2 * 2 = 10 bytes in. Odd
    // corners round down to the chroma sample that covers them.
    part.planes[i] += ptrdiff_t(area.y / plane.rows) * part.steps[i] + area.x / plane.columns * plane.elementBytes;
  }
  return part;
}

PicturePlanes UpsideDown(const PicturePlanes& picture) {
  PicturePlanes turned = picture;
  for (uint32_t i = 0; i < PlaneCount(picture.colourSpace); ++i) {
    const BytePlane plane = PlaneOf(picture, i);
    turned.planes[i] = Row(plane, plane.rows - 1);
    turned.steps[i] = -plane.step;
  }
  return turned;
}

// PartOf must see the single step to find the first row; the doubling then skips the rows between.
// An odd height loses its last row: 5 rows give 2 for either field.
PicturePlanes EverySecondRow(const PicturePlanes& picture, uint32_t firstRow) {
  PicturePlanes field = PartOf(picture, {0, firstRow, picture.width, picture.height / 2});
  for (int32_t& step : field.steps) step *= 2;
  return field;
}

BytePlane PlaneOf(const PicturePlanes& picture, uint32_t index) {
  const Plane& plane = LayoutOf(picture.colourSpace).planes[index];
  return {picture.planes[index], picture.steps[index], int(picture.width / plane.columns * plane.elementBytes),
          int(picture.height / plane.rows)};
}

void CopyPlanes(const PicturePlanes& from, const PicturePlanes& to) {
  for (uint32_t i = 0; i < PlaneCount(from.colourSpace); ++i) {
    const BytePlane source = PlaneOf(from, i);
    PrimCopy8uC1(source.data, source.step, to.planes[i], to.steps[i], source.rowBytes, source.rows);
  }
}

void FillBlack(const PicturePlanes& picture, const PictureCrop& area) {
  if (!area.width || !area.height) return;
  const Layout& layout = LayoutOf(picture.colourSpace);
  for (uint32_t i = 0; i < layout.planeCount; ++i) {
    const Plane& element = layout.planes[i];
    BytePlane plane = PlaneOf(PartOf(picture, area), i);
    // The difference of two rounded ends lets areas that meet neither share a row nor leave one
    // out: with 2 rows to an element, y 0 and height 3 give 1 row, and y 3 and height 3 give 3 - 1
    // = 2.
    plane.rows = int((area.y + area.height) / element.rows - area.y / element.rows); // the area may begin on an odd row
    if (!plane.rows) continue;
    for (int x = 0; x < plane.rowBytes; x += int(element.elementBytes))
      std::memcpy(plane.data + x, &element.black, element.elementBytes);
    for (int row = 1; row < plane.rows; ++row) std::memcpy(Row(plane, row), plane.data, size_t(plane.rowBytes));
  }
}

void MirrorInPlace(const PicturePlanes& picture) {
  // Rows are mirrored one by one, so their order makes no difference to the result, and the turned
  // view has a positive step, which ends the recursion.
  if (picture.steps[0] < 0) return MirrorInPlace(UpsideDown(picture)); // not every kernel walks upwards
  const Layout& layout = LayoutOf(picture.colourSpace);
  for (uint32_t i = 0; i < layout.planeCount; ++i) MirrorPlane(PlaneOf(picture, i), layout.planes[i].elementBytes);

  // Turning a pair of packed 4:2:2 pixels round has made its Cb and Cr change places.
  if (picture.colourSpace != colour::Yuy2 && picture.colourSpace != colour::Uyvy) return;
  constexpr int lumaFirst[] = {0, 3, 2, 1}, chromaFirst[] = {2, 1, 0, 3};
  PrimSwapChannels8uC4I(picture.planes[0], picture.steps[0], int(picture.width / 2), int(picture.height),
                        picture.colourSpace == colour::Yuy2 ? lumaFirst : chromaFirst);
}

} // namespace orva
