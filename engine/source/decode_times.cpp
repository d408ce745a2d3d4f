#include "engine/source/decode_times.h"

namespace orva::source {

int64_t LiveDecodeTimes::Next(int64_t pts, int reorderDepth, int64_t period) {
  constexpr int64_t LeastPause = TicksPerSecond;
  constexpr int UsualReordered = 4; // frames that are decoded behind a later one
  constexpr size_t MostLearnt = 2;
  const int64_t step = std::max(period, latestStep);
  const size_t depth = std::max(size_t(std::clamp(reorderDepth, 0, MostReordered)), times.Delay());
  const bool isFirst = latestPts == NoTime;
  // After a pause, the times that have not served as DTS yet are those of frames in front of it.
  const bool hasPaused = !isFirst && pts - latestPts > LeastPause + MostReordered * step;
  if (isFirst || hasPaused) times = DecodeTimes(hasPaused ? pts - UsualReordered * step : pts, int(depth), period);
  while (times.Delay() < depth) times.DelayMore(latestDts);
  // A stream that reorders more than its header says gets one more frame of delay each time it shows. Times that step
  // back by less than a frame only jitter.
  const int64_t stepBack = isFirst ? 0 : latestDts - pts;
  const bool isTooLate = stepBack > period / 4 && stepBack < UsualReordered * step;
  if (isTooLate && times.Delay() < MostLearnt) times.DelayMore(latestDts);
  // Encoders announce B-frames also for slides, which have none. Each is shown long before the next one comes.
  constexpr int64_t LongestUnproven = TicksPerSecond;
  hasReordered |= pts < latestPts;
  int64_t dts = times.Next(pts);
  if (!hasReordered) dts = std::max(dts, pts - LongestUnproven);
  if (!isFirst) dts = std::max(dts, latestDts + LeastFrameStep);
  latestStep = isFirst ? 0 : dts - latestDts;
  latestPts = pts;
  return latestDts = dts;
}

} // namespace orva::source
