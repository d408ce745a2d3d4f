// FramePace tells how many frames a second a video has. Containers may state the mean, a unit of time or nothing at
// all, while the frames of phones and browsers come unevenly, and those of a screen only when something moves. So their
// times decide: the rate is that of the moving parts, without pauses.
#pragma once

#include "engine/api/media_types.h"

#include <vector>

namespace orva::source {

class FramePace {
 public:
  void Add(int64_t dts) { times.push_back(dts); } // of each frame in turn, in ticks

  double RateFor(double stated) const; // `stated` is exact, and holds unless the frames contradict it; 0: there is none
  // Some containers have no times: they show their frames at one rate, and a gap as empty places. Where the frames
  // would come late for long, this is a multiple of the rate. It needs all of them.
  double EvenRateFor(double stated) const;

 private:
  double Period() const;
  int64_t LongestDelay(double rate) const;

  std::vector<int64_t> times;
};

} // namespace orva::source
