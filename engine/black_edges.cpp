/*
 * Blackens a whole frame in place and returns its centred part, where a picture of another shape
 * can go.
 */
#include "engine/black_edges.h"

extern "C" {
#include <libavutil/imgutils.h>
}

#include <algorithm>

namespace orva {

LibavFrame WithBlackEdges(const LibavFrame& frame, double widening) {
  if (AreAlike(widening, 1)) return frame;
  const ptrdiff_t strides[] = {frame.strides[0], frame.strides[1], frame.strides[2], frame.strides[3]};
  av_image_fill_black(const_cast<uint8_t**>(frame.planes), strides, frame.format, AVCOL_RANGE_MPEG, int(frame.width),
                      int(frame.height));
  const auto part = [](uint32_t size, double share) {
    return std::max(2u, uint32_t(size * std::min(share, 1.0)) & ~1u);
  };
  // With a widening of 4/3, a 640 x 480 frame keeps its width and gets a height of 360, beginning
  // 60 rows down.
  const uint32_t width = part(frame.width, widening), height = part(frame.height, 1 / widening);
  return CropFrame(frame, (frame.width - width) / 2, (frame.height - height) / 2, width, height);
}

} // namespace orva
