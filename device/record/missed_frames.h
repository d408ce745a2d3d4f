// MissedFrames counts the frames of a source that came while the video thread was still busy with an earlier one. The
// source never tells of them, but they leave a gap in its times.
#pragma once

#include <chrono>
#include <cstdint>

namespace orva::device {

class MissedFrames {
 public:
  explicit MissedFrames(double frameRate) : period(frameRate > 0 ? 1 / frameRate : 0) {}

  // These enclose the work on each frame. `time` is the source's, in seconds.
  void BeginFrame(double time);
  void EndFrame() { wasBusy = Seconds(Clock::now() - begun).count() > period; }
  void Skip() { wasBusy = false; } // what the recording leaves out by itself, as in a pause, is not missed

  uint64_t Taken() const { return taken; }
  uint64_t Missed() const { return missed; }

 private:
  using Clock = std::chrono::steady_clock;
  using Seconds = std::chrono::duration<double>;

  const double period;
  double latest = 0;
  Clock::time_point begun;
  bool wasBusy = false;
  uint64_t taken = 0, missed = 0;
};

} // namespace orva::device
