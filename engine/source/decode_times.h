// DecodeTimes gives the DTS of video that comes with PTS alone. They are the PTS in rising order, delayed by as many
// frames as the stream reorders.
#pragma once

#include "engine/stream_times.h"

#include <algorithm>
#include <functional>
#include <queue>
#include <vector>

namespace orva::source {

class DecodeTimes {
 public:
  DecodeTimes() = default;
  // The first frame is shown at `time`, and each for `period`. Times before that stand for frames before it.
  DecodeTimes(int64_t time, int reorderDepth, int64_t period) {
    for (int frame = std::min(reorderDepth, MostReordered); frame > 0; --frame) pending.push(time - frame * period);
  }

  size_t Delay() const { return pending.size(); } // in frames
  void DelayMore(int64_t time) { pending.push(time); }
  int64_t Next(int64_t pts) {
    pending.push(pts);
    const int64_t earliest = pending.top();
    pending.pop();
    return earliest;
  }

 private:
  std::priority_queue<int64_t, std::vector<int64_t>, std::greater<>> pending; // have not served as DTS yet
};

// A LiveDecodeTimes does so for a stream that may pause, and that may reorder more than its header says.
class LiveDecodeTimes {
 public:
  // Up to `reorderDepth` frames, each of `period`, lie between decoding a frame and showing it. The results rise.
  int64_t Next(int64_t pts, int reorderDepth, int64_t period);

 private:
  DecodeTimes times;
  int64_t latestPts = NoTime, latestDts = NoTime;
  int64_t latestStep = 0; // between the latest two DTS
  bool hasReordered = false;
};

// A FedDecodeTimes does so for the packets of a host, which tells only when each frame is shown.
class FedDecodeTimes {
 public:
  // Key frames have their parameter sets.
  int64_t Next(uint32_t codec, Bytes frame, bool isKeyFrame, int64_t pts, double frameRate);

 private:
  void LearnOrderOfMpeg2(Bytes frame);

  LiveDecodeTimes times;
  int reorderDepth = 0;
  uint32_t framesOfGroup = 0;
  bool givesPts = false, givesDts = false; // neither before the first B-frame: both are the same
  int64_t latestPts = NoTime;
};

} // namespace orva::source
