// Some containers have no times: they show their frames at one rate, and a gap as empty places. So it has to be the
// rate at which the fastest part of a video runs. What a file states is often the mean.
#pragma once

#include "engine/api/media_types.h"

#include <array>

namespace orva::source {

class FramePace {
 public:
  void Add(int64_t dts); // of each frame in turn, in ticks
  double RateFor(double stated) const;

 private:
  // Over so many steps neither jitter nor rounded times count.
  static constexpr size_t Steps = 8;

  std::array<int64_t, Steps> times = {}; // of the last frames
  size_t frames = 0;
  int64_t shortest = INT64_MAX;
};

} // namespace orva::source
