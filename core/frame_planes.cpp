#include "core/frame_planes.h"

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

struct Layout {
  uint32_t colorSpace;
  uint32_t chromaColumns, chromaRows;
  uint32_t planeCount;
  Plane planes[3]; // in the order Y, Cb, Cr
  bool hasCrFirst = false;
};

constexpr Plane Luma8 = {1}, Luma16 = {2}, Chroma420 = {1, 2, 2, 0x80}, Chroma444 = {1, 1, 1, 0x80};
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
constexpr Layout NotRaw = {0, 1, 1, 0, {}};

const Layout& LayoutOf(uint32_t colorSpace) {
  const auto found = std::ranges::find(layouts, colorSpace, &Layout::colorSpace);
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

void MirrorPlane(const BytePlane& plane, uint32_t elementBytes) {
  const int elements = plane.rowBytes / int(elementBytes);
  if (elementBytes == 1) PrimMirror8uC1I(plane.data, plane.step, elements, plane.rows, PrimMirrorLeftRight);
  if (elementBytes == 2) PrimMirror16uC1I(plane.data, plane.step, elements, plane.rows, PrimMirrorLeftRight);
  if (elementBytes == 3) PrimMirror8uC3I(plane.data, plane.step, elements, plane.rows, PrimMirrorLeftRight);
  if (elementBytes == 4) MirrorWideElements<4>(plane);
  if (elementBytes == 8) MirrorWideElements<8>(plane);
}

} // namespace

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
  FrameView view = {colorSpace, width, height};
  uint8_t* next = const_cast<uint8_t*>(frame); // one kind of view serves sources and destinations
  for (uint32_t i = 0; i < layout.planeCount; ++i) {
    const Plane& plane = layout.planes[i];
    view.planes[i] = next;
    view.steps[i] = int32_t(uint64_t(stride) * plane.elementBytes / (pixelBytes * plane.columns));
    next += size_t(view.steps[i]) * (height / plane.rows);
  }
  if (layout.hasCrFirst) std::swap(view.planes[1], view.planes[2]);
  return view;
}

FrameView PackedFrame::Planes() const {
  const FrameView inMemory = PlanesInMemory(colorSpace, width, height, data);
  return IsPackedRgb(colorSpace) ? UpsideDown(inMemory) : inMemory;
}

PackedFrame FrameBuffer::Hold(uint32_t colorSpace, uint32_t width, uint32_t height) {
  constexpr size_t Alignment = 64; // scalers are fastest on whole vectors, and may touch one behind the last pixel
  const size_t bytes = FrameBytes(colorSpace, width, height) + 2 * Alignment;
  if (bytes > capacity) {
    memory = std::make_unique_for_overwrite<uint8_t[]>(bytes);
    capacity = bytes;
  }
  const size_t lead = -reinterpret_cast<uintptr_t>(memory.get()) % Alignment;
  return {colorSpace, width, height, memory.get() + lead};
}

FrameView PartOf(const FrameView& view, const Rect& area) {
  const Layout& layout = LayoutOf(view.colorSpace);
  FrameView part = view;
  part.width = area.width;
  part.height = area.height;
  for (uint32_t i = 0; i < layout.planeCount; ++i) {
    const Plane& plane = layout.planes[i];
    part.planes[i] += ptrdiff_t(area.y / plane.rows) * part.steps[i] + area.x / plane.columns * plane.elementBytes;
  }
  return part;
}

FrameView UpsideDown(const FrameView& view) {
  FrameView turned = view;
  for (uint32_t i = 0; i < PlaneCount(view.colorSpace); ++i) {
    const BytePlane plane = PlaneOf(view, i);
    turned.planes[i] = Row(plane, plane.rows - 1);
    turned.steps[i] = -plane.step;
  }
  return turned;
}

FrameView EverySecondRow(const FrameView& view, uint32_t firstRow) {
  FrameView field = PartOf(view, {0, firstRow, view.width, view.height / 2});
  for (int32_t& step : field.steps) step *= 2;
  return field;
}

BytePlane PlaneOf(const FrameView& view, uint32_t index) {
  const Plane& plane = LayoutOf(view.colorSpace).planes[index];
  return {view.planes[index], view.steps[index], int(view.width / plane.columns * plane.elementBytes),
          int(view.height / plane.rows)};
}

void CopyPlanes(const FrameView& from, const FrameView& to) {
  for (uint32_t i = 0; i < PlaneCount(from.colorSpace); ++i) {
    const BytePlane source = PlaneOf(from, i);
    PrimCopy8uC1(source.data, source.step, to.planes[i], to.steps[i], source.rowBytes, source.rows);
  }
}

void FillBlack(const FrameView& view, const Rect& area) {
  if (!area.width || !area.height) return;
  const Layout& layout = LayoutOf(view.colorSpace);
  for (uint32_t i = 0; i < layout.planeCount; ++i) {
    const Plane& element = layout.planes[i];
    BytePlane plane = PlaneOf(PartOf(view, area), i);
    plane.rows = int((area.y + area.height) / element.rows - area.y / element.rows); // the area may begin on an odd row
    if (!plane.rows) continue;
    for (int x = 0; x < plane.rowBytes; x += int(element.elementBytes))
      std::memcpy(plane.data + x, &element.black, element.elementBytes);
    for (int row = 1; row < plane.rows; ++row) std::memcpy(Row(plane, row), plane.data, size_t(plane.rowBytes));
  }
}

void MirrorInPlace(const FrameView& view) {
  if (view.steps[0] < 0) return MirrorInPlace(UpsideDown(view)); // not every kernel walks upwards
  const Layout& layout = LayoutOf(view.colorSpace);
  for (uint32_t i = 0; i < layout.planeCount; ++i) MirrorPlane(PlaneOf(view, i), layout.planes[i].elementBytes);

  // Turning a pair of packed 4:2:2 pixels round has made its Cb and Cr change places.
  if (view.colorSpace != color::Yuy2 && view.colorSpace != color::Uyvy) return;
  constexpr int lumaFirst[] = {0, 3, 2, 1}, chromaFirst[] = {2, 1, 0, 3};
  PrimSwapChannels8uC4I(view.planes[0], view.steps[0], int(view.width / 2), int(view.height),
                        view.colorSpace == color::Yuy2 ? lumaFirst : chromaFirst);
}

} // namespace orva
