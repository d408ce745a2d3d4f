/*
 * Fills the images that sprites show, from decoded bitmaps or from frames in memory. Both ways
 * call Reshape first, which makes room, points `view` at it and gives a new serial, and then write
 * the pixels through to the image's own memory.
 */
#include "companions/animation/sprite.h"

#include <atomic>
#include <cstring>

namespace orva::animation {
namespace {

constexpr int Opaque = 255;

} // namespace

void Image::Reshape(uint32_t colorSpace, uint32_t width, uint32_t height) {
  static std::atomic<uint64_t> lastSerial = 0;
  // The buffer never shrinks, so a reused image seldom allocates. Resizing may move the bytes, so
  // `view` must be computed after it.
  bytes.resize(std::max(bytes.size(), FrameBytes(colorSpace, width, height)));
  view = PlanesInMemory(colorSpace, width, height, bytes.data());
  hasAlpha = false;
  serial = ++lastSerial;
}

void Image::Assign(const images::Bitmap& bitmap) {
  Reshape(color::Bgra32, bitmap.Width(), bitmap.Height());
  const uint32_t pixelBytes = bitmap.BitsPerPixel() / 8;
  uint8_t* to = bytes.data();
  for (uint32_t y = 0; y < view.height; ++y) {
    const uint8_t* from = bitmap.RowFromTop(y);
    for (uint32_t x = 0; x < view.width; ++x, from += pixelBytes, to += 4) {
      to[3] = pixelBytes == 4 ? from[3] : Opaque;
      hasAlpha |= to[3] != Opaque;
      // Adding half of 255 rounds to the nearest: color 201 at alpha 128 gives (25728 + 127) / 255
      // = 101. Alpha is stored first because the colors are multiplied by it.
      for (int byte = 0; byte < 3; ++byte) to[byte] = uint8_t((from[byte] * to[3] + Opaque / 2) / Opaque);
    }
  }
}

void Image::Assign(const FrameView& frame) {
  Reshape(frame.colorSpace, frame.width, frame.height);
  for (uint32_t plane = 0; plane < PlaneCount(frame.colorSpace); ++plane) {
    const BytePlane from = PlaneOf(frame, plane), to = PlaneOf(view, plane);
    // Rows are copied one by one, since the two frames may space them differently.
    for (int y = 0; y < from.rows; ++y) std::memcpy(to.Row(y), from.Row(y), size_t(from.rowBytes));
  }
  MakeOpaque(view);
}

void MakeOpaque(const FrameView& frame) {
  if (BlueFirst(frame.colorSpace) != color::Bgra32) return;
  const BytePlane plane = PlaneOf(frame, 0);
  for (int y = 0; y < plane.rows; ++y) {
    uint8_t* const row = plane.Row(y);
    for (int byte = 3, end = plane.rowBytes; byte < end; byte += 4) row[byte] = Opaque;
  }
}

} // namespace orva::animation
