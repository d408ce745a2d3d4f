// These types describe raw frames, whatever their color space. Whatever reads or writes pixels is passed a FrameView;
// crops, fields and flips are views too. PackedFrame is the promise of one buffer without padding. Neither owns memory.
#pragma once

#include "engine/api/color_space.h"
#include "engine/api/matrix.h"
#include "engine/api/media_types.h"

namespace orva {

// This is a frame by its planes, top row first and in the order Y, Cb, Cr, whatever the memory order is. Strides are in
// bytes and negative where the rows are stored bottom-up. Packed layouts have one plane.
struct FrameView {
  uint32_t colorSpace = 0, width = 0, height = 0;
  uint8_t* planes[3] = {};
  int32_t strides[3] = {};
  Matrix matrix = {};     // of YCbCr
  bool isFromRgb = false; // YCbCr that the library made from RGB: an encoder names its primaries
};

// This is a whole frame in one buffer, as it is handed to hosts: without padding, and packed RGB bottom-up.
struct PackedFrame {
  uint32_t colorSpace = 0, width = 0, height = 0;
  uint8_t* data = nullptr;
  bool isFromRgb = false; // as in FrameView

  uint32_t Length() const { return uint32_t(FrameBytes(colorSpace, width, height)); }
  FrameView Planes() const;
};

// This is a buffer as a source delivers it, with the length that came with it: that may be more than its size needs,
// which the overlay engine takes for padded rows. A width of 0 stands for an unknown layout, and for audio.
struct SourceFrame {
  uint32_t colorSpace = 0, width = 0, height = 0;
  uint8_t* data = nullptr;
  uint32_t length = 0;
  double time = 0;        // seconds
  bool isFromRgb = false; // as in FrameView

  PackedFrame Packed() const { return {colorSpace, width, height, data, isFromRgb}; }
};

// So many pixels share their chroma samples, across and down: 1 for a color space that isn't raw.
uint32_t ChromaColumns(uint32_t colorSpace);
uint32_t ChromaRows(uint32_t colorSpace);
// Tells whether the color space is raw, the size a whole number of chroma samples, and the length within 31 bits.
bool IsPackedFormat(uint32_t colorSpace, uint32_t width, uint32_t height);

// Returns the rows of a frame in the order in memory. `stride` is in bytes of the first plane, and 0 without padding.
FrameView PlanesInMemory(uint32_t colorSpace, uint32_t width, uint32_t height, const uint8_t* frame,
                         uint32_t stride = 0);

// Returns the area with its corner and size rounded down to whole chroma samples.
Rect OnChromaGrid(uint32_t colorSpace, const Rect& area);
// The area must be inside the frame.
FrameView PartOf(const FrameView& view, const Rect& area);
FrameView UpsideDown(const FrameView& view);
// Returns the rows 0, 2, 4 ... or 1, 3, 5 ...
FrameView EverySecondRow(const FrameView& view, uint32_t firstRow);

// A BytePlane is one plane as rows of bytes.
struct BytePlane {
  uint8_t* data;
  int stride, rowBytes, rows;

  uint8_t* Row(int row) const { return data + ptrdiff_t(row) * stride; }
};
uint32_t PlaneCount(uint32_t colorSpace);
BytePlane PlaneOf(const FrameView& view, uint32_t index);

const PlaneElement& ElementOf(uint32_t colorSpace, uint32_t plane);

} // namespace orva
