#include "core/audio/late_audio.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace orva {
namespace {

constexpr int64_t ShortestStall = TicksPerSecond / 20;

// Times of arrival jitter, while the audio itself does not. So it begins where the audio before it has ended, and
// follows the clock slowly.
Stamp JoinArrivals(const Stamp& end, const Stamp& stamp, int64_t duration) {
  constexpr int64_t JitterMemory = 3 * TicksPerSecond;
  const int64_t gap = int64_t(stamp.time - end.time);
  const bool areBothArrivals = stamp.isArrival && end.isArrival && stamp.section == end.section;
  if (!areBothArrivals || std::abs(gap) > ShortestStall) return stamp;
  return stamp.At(end.time + uint64_t(gap * std::min(duration, JitterMemory) / JitterMemory));
}

} // namespace

void LateAudio::Push(Bytes audio, const Stamp& stamp, int64_t duration) {
  constexpr int64_t MaxBacklog = 60 * TicksPerSecond;
  if (heard > MaxBacklog) Flush(stamp.time);
  if (!blocks.empty() && IsBacklogOver(stamp)) Release();
  const bool mayBeStall = end.IsForOutput() ? int64_t(stamp.time - end.time) > ShortestStall : stamp.isArrival;
  if (blocks.empty() && !mayBeStall) return next(audio, JoinArrivals(end, stamp, duration), duration);
  if (blocks.empty()) heard = surplus = 0, steadySince = stamp.time;
  blocks.push_back({{audio.begin(), audio.end()}, stamp, duration});
  heard += duration;
}

// The first audio may be a piece of music that was fed in one go, and has no gap to tell by. A host that has stalled
// goes on.
void LateAudio::Flush(uint64_t time) {
  if (blocks.empty()) return;
  IsSettled(end.IsForOutput() ? time : INT64_MAX);
  Release();
}

// If the next stamp goes back, the clock had jumped, and the host had not stalled.
bool LateAudio::IsBacklogOver(const Stamp& stamp) {
  const bool isElsewhere = stamp.section != blocks.front().stamp.section || stamp.time < blocks.back().stamp.time;
  return isElsewhere || IsSettled(stamp.time);
}

// The host had stalled for as long as it has made up for since. If it brings nothing more then, the backlog was whole,
// or it stalls again. Or all was fed in one go, such as a short announcement, which is heard from then on.
bool LateAudio::IsSettled(uint64_t time) {
  constexpr int64_t EndOfBacklog = TicksPerSecond / 4; // for so long it brings no more than plays
  const Block &first = blocks.front(), &latest = blocks.back();
  const int64_t gap = int64_t(first.stamp.time - end.time), newSurplus = heard - int64_t(time - first.stamp.time);
  const bool hasStopped = int64_t(time - latest.stamp.time) - latest.duration >= EndOfBacklog;
  const bool isWhole = surplus > ShortestStall && gap - surplus <= latest.duration + ShortestStall;
  if (hasStopped || newSurplus > surplus + TicksPerMillisecond)
    surplus = hasStopped && isWhole ? gap : newSurplus, steadySince = time;
  return surplus >= gap - TicksPerMillisecond || newSurplus < -ShortestStall ||
         int64_t(time - steadySince) >= EndOfBacklog;
}

void LateAudio::Release() {
  const Stamp first = blocks.front().stamp;
  const int64_t lateness = surplus > ShortestStall ? std::min(surplus, int64_t(first.time - end.time)) : 0;
  Stamp stamp = first.Later(-lateness);
  for (const Block& block : std::exchange(blocks, {}))
    next(block.bytes, std::exchange(stamp, stamp.Later(block.duration)), block.duration);
}

} // namespace orva
