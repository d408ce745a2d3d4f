#include "engine/frame_shape.h"

#include <libyuv.h>

#include <cstring>
#include <utility>

namespace orva {

FrameShape FrameShape::Of(Bytes displayMatrix) {
  FrameShape shape;
  std::array<int32_t, 9> matrix;
  if (displayMatrix.size() != sizeof matrix) return shape;
  std::memcpy(matrix.data(), displayMatrix.data(), sizeof matrix);
  const int32_t xFromX = matrix[0], yFromX = matrix[1], xFromY = matrix[3], yFromY = matrix[4];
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
void FrameShape::Turn(const uint8_t* stored, uint32_t width, uint32_t height, uint8_t* upright) const {
  const libyuv::RotationMode turn = isTransposed ? (isUpsideDown ? libyuv::kRotate270 : libyuv::kRotate90)
                                                 : (isMirrored ? libyuv::kRotate180 : libyuv::kRotate0);
  const bool exchangesRows = isTransposed == (isMirrored == isUpsideDown);
  for (const int share : {1, 2, 2}) {
    const int planeWidth = int(width) / share, planeHeight = int(height) / share;
    libyuv::RotatePlane(stored, planeWidth, upright, isTransposed ? planeHeight : planeWidth, planeWidth,
                        exchangesRows ? -planeHeight : planeHeight, turn);
    stored += planeWidth * planeHeight;
    upright += planeWidth * planeHeight;
  }
}

} // namespace orva
