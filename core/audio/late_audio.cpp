#include "core/audio/late_audio.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>
#include <utility>

namespace orva {

void LateAudio::Push(Bytes audio, const Stamp& stamp, int64_t duration) {
  constexpr int64_t JitterMemory = 3 * TicksPerSecond;
  if (!blocks.empty()) Settle(stamp);
  const int64_t gap = int64_t(stamp.time) - GapStart(stamp);
  if (blocks.empty() && gap <= ShortestStall) {
    // Times of arrival jitter, while the audio itself does not. So it begins where the audio before it has ended, and
    // follows the clock slowly.
    const bool jitters = stamp.isArrival && end.isArrival && gap >= -ShortestStall;
    return next(audio, stamp.Later(jitters ? gap * std::min(duration, JitterMemory) / JitterMemory - gap : 0),
                duration);
  }
  if (blocks.empty()) heard = steady = steadyAtPlace = 0, place = steadyPlace = int64_t(stamp.time);
  blocks.push_back({{audio.begin(), audio.end()}, stamp, duration});
  heard += duration;
}

void LateAudio::Settle(const Stamp& newest) {
  constexpr int64_t MaxBacklog = 60 * TicksPerSecond;
  constexpr int64_t EndOfBacklog = TicksPerSecond / 4; // for so long it brings no more than plays
  const Block &first = blocks.front(), &latest = blocks.back();
  if (newest.section != first.stamp.section) return Release(); // the pause may have cut out what lies between
  const int64_t latestPlace = int64_t(newest.time) - heard;
  const bool hasStopped = int64_t(newest.time - latest.stamp.time) - latest.duration >= EndOfBacklog;
  if (latestPlace < place - TicksPerMillisecond)
    place = latestPlace, steadyAtPlace = 0;
  else if (latestPlace < place + ShortestStall)
    steadyAtPlace += latest.duration;
  const int64_t gap = place - GapStart(first.stamp);
  steady += latest.duration;
  if (std::abs(latestPlace - steadyPlace) > ShortestStall) steady = 0, steadyPlace = latestPlace;
  const bool fillsGap = gap <= TicksPerMillisecond || (hasStopped && gap <= latest.duration + ShortestStall);
  const bool isSteady = std::max(steady, steadyAtPlace) >= EndOfBacklog;
  if (latestPlace > int64_t(first.stamp.time) + EndOfBacklog)
    Flush(); // it has ended long before the newest began
  else if (fillsGap || isSteady || heard > MaxBacklog)
    Release(int64_t(newest.time));
}

// Audio that is much shorter than the gap was fed in one go, such as an announcement, and is heard from then on.
void LateAudio::Flush() {
  if (blocks.empty()) return;
  int64_t time = int64_t(blocks.front().stamp.time);
  if (2 * heard < time - int64_t(end.time))
    for (Block& block : blocks) block.stamp.time = uint64_t(std::exchange(time, time + block.duration));
  Release();
}

// Each block has ended when the next one begins, at the latest. So the backlog of a stall goes back to where it was
// captured, and a single wrong stamp costs nothing.
void LateAudio::Release(int64_t latestEnd) {
  if (blocks.empty()) return;
  std::vector<Block> settled = std::exchange(blocks, {});
  bool isLate = false;
  for (Block& block : settled | std::views::reverse) {
    latestEnd = std::min(latestEnd - block.duration, int64_t(block.stamp.time));
    isLate = int64_t(block.stamp.time) - latestEnd > ShortestStall;
    block.stamp.time = uint64_t(latestEnd);
  }
  // A backlog fills its gap, but for what the source still holds of a block.
  const int64_t longestSeam = ShortestStall + (isLate ? settled.back().duration : 0);
  int64_t latest = int64_t(settled.front().stamp.time), seam = latest - GapStart(settled.front().stamp);
  if (seam > longestSeam) seam = 0;
  for (const Block& block : settled) {
    if (int64_t(block.stamp.time) - latest > ShortestStall) seam = 0; // there is a gap in what has waited, too
    latest = int64_t(block.stamp.time) + block.duration;
    next(block.bytes, block.stamp.Later(-seam), block.duration);
  }
}

} // namespace orva
