// Raw frames as planes, whatever their color space: finding the planes in a frame, views of parts of them, and the
// few changes that need no conversion. A view (FrameView) owns nothing and always has its top row first.
#pragma once

#include "companions/engine/media_types.h"

#include <memory>

namespace orva {

enum class Eye : uint32_t { Left, Right };

// Pixels that share their chroma samples, across and down; 1 for a color space that isn't raw.
uint32_t ChromaColumns(uint32_t colorSpace);
uint32_t ChromaRows(uint32_t colorSpace);
// The color space is raw, the size is a whole number of chroma samples, and the length fits 31 bits.
bool IsPackedFormat(uint32_t colorSpace, uint32_t width, uint32_t height);

// The rows of a frame in the order in which they lie in memory. stride: bytes of the first plane, 0 = no padding.
FrameView PlanesInMemory(uint32_t colorSpace, uint32_t width, uint32_t height, const uint8_t* frame,
                         uint32_t stride = 0);

// Memory for one frame at a time. It only ever grows, and is not touched before a frame is written into it.
class FrameBuffer {
 public:
  PackedFrame Hold(uint32_t colorSpace, uint32_t width, uint32_t height);

 private:
  std::unique_ptr<uint8_t[]> memory;
  size_t capacity = 0;
};

// The area is inside the frame.
FrameView PartOf(const FrameView& view, const Rect& area);
FrameView UpsideDown(const FrameView& view);
// Rows 0, 2, 4 ... or 1, 3, 5 ...
FrameView EverySecondRow(const FrameView& view, uint32_t firstRow);

// One plane as rows of bytes.
struct BytePlane {
  uint8_t* data;
  int step, rowBytes, rows;
};
uint32_t PlaneCount(uint32_t colorSpace);
BytePlane PlaneOf(const FrameView& view, uint32_t index);

// Both have one size and the same planes.
void CopyPlanes(const FrameView& from, const FrameView& to);
void FillBlack(const FrameView& view, const Rect& area);
void MirrorInPlace(const FrameView& view);

} // namespace orva
