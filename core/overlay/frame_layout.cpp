/*
 * Works out from a frame's length where its planes lie, and turns packed RGB over so that its top
 * row comes first.
 */
#include "core/overlay/frame_layout.h"

#include "engine/api/frame_view.h"

#include <climits>

namespace orva::overlay {

std::optional<FramePlanes> LocatePlanes(const SourceFrame& frame) {
  const ColorSpaceLayout* layout = FindColorSpace(frame.colorSpace);
  const size_t packedBytes = FrameBytes(frame.colorSpace, frame.width, frame.height);
  if (!frame.data || !packedBytes || frame.length < packedBytes || frame.length > INT_MAX) return std::nullopt;
  // Rows may be padded, and only the length tells by how much: 506880 bytes of YV12 at 640 x 480
  // give 506880 * 2 / 3 / 480 = 704 bytes a row.
  const size_t stride = size_t(frame.length) * 2 / layout->frameHalves / frame.height;
  if (stride < size_t(frame.width) * layout->bytesPerPixel) return std::nullopt;

  const FrameView inMemory = PlanesInMemory(frame.colorSpace, frame.width, frame.height, frame.data, uint32_t(stride));
  const FrameView view = IsPackedRgb(frame.colorSpace) ? UpsideDown(inMemory) : inMemory;
  FramePlanes located{layout, {}};
  for (uint32_t i = 0; i < layout->planeCount; ++i) {
    const BytePlane plane = PlaneOf(view, i);
    located.planes[i] = {plane.data, plane.stride, plane.rowBytes, plane.rows};
  }
  return located;
}

} // namespace orva::overlay
