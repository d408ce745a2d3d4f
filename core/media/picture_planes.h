// Raw pictures as planes, whatever their colour space: finding the planes in a frame, views of parts of them, and the
// few changes that need no conversion. A view (PicturePlanes) owns nothing and always has its top row first.
#pragma once

#include "companions/engine/engine.h"

#include <memory>

namespace orva {

constexpr bool IsPackedRgb(uint32_t colourSpace) { return colourSpace <= colour::Bgra32; }

// Pixels that share their chroma samples, across and down; 1 for a colour space that isn't raw.
uint32_t ChromaColumns(uint32_t colourSpace);
uint32_t ChromaRows(uint32_t colourSpace);
// The colour space is raw, and the size has whole chroma samples and a length that 31 bits can tell.
bool IsPictureFormat(uint32_t colourSpace, uint32_t width, uint32_t height);

// The rows of a frame in the order in which they lie in memory. rowStep: bytes of the first plane, 0 = no padding.
PicturePlanes PlanesInMemory(uint32_t colourSpace, uint32_t width, uint32_t height, const uint8_t* frame,
                             uint32_t rowStep = 0);

// A frame as the library keeps it: without padding, and packed RGB with its bottom row first.
struct PackedPicture {
  uint32_t colourSpace = 0, width = 0, height = 0;
  uint8_t* data = nullptr;
  bool isFromRgb = false; // converted by the library: an encoder names the matrix that was used

  uint32_t Length() const { return uint32_t(FrameBytes(colourSpace, width, height)); }
  PicturePlanes Planes() const;
};

// Memory for one picture at a time. It only ever grows, and is not touched before a picture is written into it.
class PictureBuffer {
 public:
  PackedPicture Hold(uint32_t colourSpace, uint32_t width, uint32_t height);

 private:
  std::unique_ptr<uint8_t[]> memory;
  size_t room = 0;
};

// The area lies inside the picture.
PicturePlanes PartOf(const PicturePlanes& picture, const PictureCrop& area);
PicturePlanes UpsideDown(const PicturePlanes& picture);
// Rows 0, 2, 4 ... or 1, 3, 5 ...
PicturePlanes EverySecondRow(const PicturePlanes& picture, uint32_t firstRow);

// One plane of a picture as a picture of bytes.
struct BytePlane {
  uint8_t* data;
  int step, rowBytes, rows;
};
uint32_t PlaneCount(uint32_t colourSpace);
BytePlane PlaneOf(const PicturePlanes& picture, uint32_t index);

// Both have one size and the same planes.
void CopyPlanes(const PicturePlanes& from, const PicturePlanes& to);
void FillBlack(const PicturePlanes& picture, const PictureCrop& area);
void MirrorInPlace(const PicturePlanes& picture);

} // namespace orva
