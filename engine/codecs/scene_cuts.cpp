/*
 * Detects scene changes by comparing each frame with the one before, both reduced to a grid of
 * average brightness. Shrink makes the grid; TakeFrame measures how far it is from the stored one,
 * decides, and stores the new values for the next call. So the frames of a video must be passed in
 * order.
 */
#include "engine/codecs/scene_cuts.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace orva {

template <class Sample>
SceneCuts::Thumbnail SceneCuts::Shrink(const AVFrame& frame, float scale) {
  constexpr int RowStep = 4;
  Thumbnail sums = {};
  std::array<int, Rows> rowsSeen = {};
  for (int y = 0; y < frame.height; y += RowStep) {
    const auto* const luma = reinterpret_cast<const Sample*>(frame.data[0] + ptrdiff_t(y) * frame.linesize[0]);
    const int row = y * Rows / frame.height;
    ++rowsSeen[row];
    for (int column = 0; column < Columns; ++column) {
      const int begin = frame.width * column / Columns, end = frame.width * (column + 1) / Columns;
      const uint32_t sum = std::accumulate(luma + begin, luma + end, 0u);
      sums[row * Columns + column] += float(sum) / float(std::max(end - begin, 1));
    }
  }
  // In a low frame some grid rows get no sampled line; they stay zero, and the 1 avoids a division
  // by zero.
  for (int i = 0; i < Columns * Rows; ++i) sums[i] *= scale / float(std::max(rowsSeen[i / Columns], 1));
  return sums;
}

// Two scenes differ from each other about as much as their own parts do. Movement and noise change a thumbnail far
// less, and they also did so in the frame before.
bool SceneCuts::TakeFrame(const AVFrame& frame) {
  constexpr float Visible = 3, ShareOfContrast = 0.5f, Jump = 3;
  const Thumbnail now =
      frame.format == AV_PIX_FMT_YUV420P10LE ? Shrink<uint16_t>(frame, 0.25f) : Shrink<uint8_t>(frame, 1);
  const float mean = std::accumulate(now.begin(), now.end(), 0.0f) / float(now.size());
  float newContrast = 0, newChange = 0;
  for (size_t i = 0; i < now.size(); ++i) {
    newContrast += std::abs(now[i] - mean) / float(now.size());
    newChange += std::abs(now[i] - latest[i]) / float(now.size());
  }
  // The first frame is compared with an empty grid, so the third is the earliest possible cut.
  // After a change of 2, one of 30 at a contrast of 50 is a cut, being above 3, 6 and 25. The next
  // frame would then need more than 90, so the return from a flash is not another cut.
  const bool isCut = frames >= 2 && newChange > Visible && newChange > Jump * change &&
                     newChange > ShareOfContrast * std::max(contrast, newContrast);
  latest = now;
  contrast = newContrast;
  change = newChange;
  frames = std::min(frames + 1, 2);
  return isCut;
}

} // namespace orva
