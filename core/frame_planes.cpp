/*
 * Changes frames one plane at a time, seeing a plane as rows of equal elements that are filled or
 * moved whole. A buffer's Hold hands out aligned memory without setting its bytes, and FillBlack
 * or CopyPlanes can then write there. MirrorInPlace turns round the elements of the rows through
 * MirrorPlane, then repairs the chroma order of packed 4:2:2. Sizes and areas are taken as given,
 * so callers must pass ones that fit.
 */
#include "core/frame_planes.h"

#include "primitives/prim.h"

#include <algorithm>
#include <cstring>

namespace orva {
namespace {

template <size_t ElementBytes>
void MirrorWideElements(const BytePlane& plane) {
  // A struct of bytes has an alignment of 1, so rows may begin at odd addresses, and std::reverse
  // moves its bytes together without changing their order.
  struct Element {
    uint8_t bytes[ElementBytes];
  };
  for (int row = 0; row < plane.rows; ++row) {
    Element* const first = reinterpret_cast<Element*>(plane.Row(row));
    std::reverse(first, first + plane.rowBytes / ElementBytes);
  }
}

void MirrorPlane(const BytePlane& plane, uint32_t elementBytes) {
  const int elements = plane.rowBytes / int(elementBytes);
  if (elementBytes == 1) PrimMirror8uC1I(plane.data, plane.stride, elements, plane.rows, PrimMirrorLeftRight);
  if (elementBytes == 2) PrimMirror16uC1I(plane.data, plane.stride, elements, plane.rows, PrimMirrorLeftRight);
  if (elementBytes == 3) PrimMirror8uC3I(plane.data, plane.stride, elements, plane.rows, PrimMirrorLeftRight);
  if (elementBytes == 4) MirrorWideElements<4>(plane);
  if (elementBytes == 8) MirrorWideElements<8>(plane);
}

} // namespace

PackedFrame FrameBuffer::Hold(uint32_t colorSpace, uint32_t width, uint32_t height) {
  constexpr size_t Alignment = 64; // Scalers are fastest on whole vectors, and may touch one behind the last pixel.
  const size_t bytes = FrameBytes(colorSpace, width, height) + 2 * Alignment;
  if (bytes > capacity) {
    memory = std::make_unique_for_overwrite<uint8_t[]>(bytes);
    capacity = bytes;
  }
  // Negating the unsigned address gives the distance to the next multiple of 64: an address that
  // ends in 0x10 gives 48. The lead is at most 63, so 65 or more bytes stay free behind the frame.
  const size_t lead = -reinterpret_cast<uintptr_t>(memory.get()) % Alignment;
  return {colorSpace, width, height, memory.get() + lead};
}

void CopyPlanes(const FrameView& from, const FrameView& to) {
  for (uint32_t i = 0; i < PlaneCount(from.colorSpace); ++i) {
    const BytePlane source = PlaneOf(from, i);
    PrimCopy8uC1(source.data, source.stride, to.planes[i], to.strides[i], source.rowBytes, source.rows);
  }
}

void FillBlack(const FrameView& view, const Rect& area) {
  if (!area.width || !area.height) return;
  for (uint32_t i = 0; i < PlaneCount(view.colorSpace); ++i) {
    const PlaneElement& element = ElementOf(view.colorSpace, i);
    BytePlane plane = PlaneOf(PartOf(view, area), i);
    // The area may begin on an odd row.
    plane.rows = int((area.y + area.height) / element.rows - area.y / element.rows);
    if (!plane.rows) continue;
    for (int x = 0; x < plane.rowBytes; x += int(element.elementBytes))
      std::memcpy(plane.data + x, &element.black, element.elementBytes);
    for (int row = 1; row < plane.rows; ++row) std::memcpy(plane.Row(row), plane.data, size_t(plane.rowBytes));
  }
}

void MirrorInPlace(const FrameView& view) {
  if (view.strides[0] < 0) return MirrorInPlace(UpsideDown(view)); // Not every kernel can go through the rows upwards.
  for (uint32_t i = 0; i < PlaneCount(view.colorSpace); ++i)
    MirrorPlane(PlaneOf(view, i), ElementOf(view.colorSpace, i).elementBytes);

  // The mirroring of packed 4:2:2 has exchanged the Cb and Cr of each pair of pixels.
  if (view.colorSpace != color::Yuy2 && view.colorSpace != color::Uyvy) return;
  // A YUY2 pair Y0 Cb Y1 Cr is now Y1 Cr Y0 Cb, and taking bytes 0, 3, 2, 1 gives Y1 Cb Y0 Cr.
  constexpr int lumaFirst[] = {0, 3, 2, 1}, chromaFirst[] = {2, 1, 0, 3};
  PrimSwapChannels8uC4I(view.planes[0], view.strides[0], int(view.width / 2), int(view.height),
                        view.colorSpace == color::Yuy2 ? lumaFirst : chromaFirst);
}

} // namespace orva
