/*
 * Reads a display matrix into three yes-or-no moves and applies them to the pixels of a frame. Of
 * takes the matrix apart, Upright gives the size of the result, and Turn writes that result to a
 * second buffer, which needs as many bytes as the stored frame.
 */
#include "engine/frame_shape.h"

#include <libyuv.h>

#include <cstring>
#include <utility>

namespace orva {

FrameShape FrameShape::Of(Bytes displayMatrix) {
  FrameShape shape;
  std::array<int32_t, 9> matrix;
  // An empty matrix, or one of another size, leaves the frame as it is stored.
  if (displayMatrix.size() != sizeof matrix) return shape;
  std::memcpy(matrix.data(), displayMatrix.data(), sizeof matrix);
  const int32_t xFromX = matrix[0], yFromX = matrix[1], xFromY = matrix[3], yFromY = matrix[4];
  // A clockwise quarter turn has 0, 1, -1 and 0 here, so it is transposed and mirrored. In 64 bits
  // the lowest int32_t has an absolute value too.
  shape.isTransposed = std::abs(int64_t(yFromX)) > std::abs(int64_t(xFromX));
  shape.isMirrored = (shape.isTransposed ? xFromY : xFromX) < 0;
  shape.isUpsideDown = (shape.isTransposed ? yFromX : yFromY) < 0;
  return shape;
}

FrameFormat FrameShape::Upright(FrameFormat stored) const {
  if (isTransposed) std::swap(stored.width, stored.height);
  return stored;
}

// A turn by libyuv and an exchange of the rows before it make all eight cases.
void FrameShape::Turn(const uint8_t* stored, uint32_t width, uint32_t height, uint8_t* upright,
                      uint32_t colorSpace) const {
  const libyuv::RotationMode turn = isTransposed ? (isUpsideDown ? libyuv::kRotate270 : libyuv::kRotate90)
                                                 : (isMirrored ? libyuv::kRotate180 : libyuv::kRotate0);
  // With isUpsideDown alone the rows are exchanged and kRotate0 follows; with isTransposed alone,
  // kRotate90 after the exchange leaves a plain transposition.
  const bool exchangesRows = isTransposed == (isMirrored == isUpsideDown);
  const auto turnPlane = [&](int share, int sampleBytes) {
    // libyuv takes a negative height as a request to read the rows from the last to the first.
    const int columns = int(width) / share, rows = int(height) / share, taken = exchangesRows ? -rows : rows;
    const int stride = columns * sampleBytes, uprightStride = (isTransposed ? rows : columns) * sampleBytes;
    if (sampleBytes == 1) libyuv::RotatePlane(stored, stride, upright, uprightStride, columns, taken, turn);
    if (sampleBytes == 2)
      libyuv::RotatePlane_16(reinterpret_cast<const uint16_t*>(stored), stride / 2,
                             reinterpret_cast<uint16_t*>(upright), uprightStride / 2, columns, taken, turn);
    if (sampleBytes == 4) libyuv::ARGBRotate(stored, stride, upright, uprightStride, columns, taken, turn);
    stored += stride * rows;
    // Turned or not, a plane has the same number of bytes, so both pointers advance alike.
    upright += stride * rows;
  };
  const bool isDeep = colorSpace == color::P010;
  turnPlane(1, isDeep ? 2 : 1);
  if (isDeep) return turnPlane(2, 4); // both samples of a color at once
  turnPlane(2, 1);
  turnPlane(2, 1);
}

} // namespace orva
