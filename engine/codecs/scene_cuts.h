// SceneCuts finds the frames at which a video changes to another scene. It looks only at frames that have been, so that
// it delays none.
#pragma once

#include "engine/libav.h"

#include <array>

namespace orva {

class SceneCuts {
 public:
  // The frame is planar YCbCr with 8 or 10 bits, or NV12. True means that a new scene begins with it.
  bool TakeFrame(const AVFrame& frame);

 private:
  static constexpr int Columns = 32, Rows = 18;
  using Thumbnail = std::array<float, Columns * Rows>; // brightness from 0 to 255

  template <class Sample>
  static Thumbnail Shrink(const AVFrame& frame, float scale);

  Thumbnail latest = {};
  float contrast = 0, change = 0; // of the latest frame, and from the one before it
  int frames = 0;
};

} // namespace orva
