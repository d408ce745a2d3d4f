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
  constexpr int64_t Settling = 3 * TicksPerSecond;
  const int64_t gap = int64_t(stamp.time - end.time);
  const bool areBothArrivals = stamp.isArrival && end.isArrival && stamp.section == end.section;
  if (!areBothArrivals || std::abs(gap) > ShortestStall) return stamp;
  return stamp.At(end.time + uint64_t(gap * std::min(duration, Settling) / Settling));
}

} // namespace

std::optional<Stamp> LateAudio::Judge(Bytes audio, const Stamp& stamp, int64_t duration, const Stamp& end) {
  const int64_t gap = int64_t(stamp.time - end.time);
  const bool mayBeStall = end.IsForOutput() && gap > ShortestStall;
  if (blocks.empty() && !mayBeStall) return JoinArrivals(end, stamp, duration);
  if (blocks.empty()) heard = surplus = 0, steadySince = stamp.time;
  blocks.push_back({{audio.begin(), audio.end()}, stamp, duration});
  heard += duration;
  return std::nullopt;
}

std::vector<LateAudio::Block> LateAudio::Release(const Stamp& next, const Stamp& end) {
  constexpr int64_t MostOwed = 60 * TicksPerSecond;
  if (blocks.empty()) return {};
  // If the next stamp goes back, the clock had jumped, and the host had not stalled.
  const Stamp &first = blocks.front().stamp, &latest = blocks.back().stamp;
  const bool isOver = next.section != first.section || next.time < latest.time || heard > MostOwed;
  return isOver || IsSettled(next.time, end) ? Place(end) : std::vector<Block>();
}

std::vector<LateAudio::Block> LateAudio::ReleaseAll(uint64_t next, const Stamp& end) {
  if (blocks.empty()) return {};
  IsSettled(next, end);
  return Place(end);
}

// The host had stalled for as long as it has made up for since. If it brings nothing more then, the backlog was whole,
// or it stalls again. Or all was fed in one go, such as a short announcement, which is heard from then on.
bool LateAudio::IsSettled(uint64_t next, const Stamp& end) {
  constexpr int64_t Settling = TicksPerSecond / 4;
  const Block &first = blocks.front(), &latest = blocks.back();
  const int64_t gap = int64_t(first.stamp.time - end.time), newSurplus = heard - int64_t(next - first.stamp.time);
  const bool hasStopped = int64_t(next - latest.stamp.time) - latest.duration >= Settling;
  const bool isWhole = surplus > ShortestStall && gap - surplus <= latest.duration + ShortestStall;
  if (hasStopped || newSurplus > surplus + TicksPerMillisecond)
    surplus = hasStopped && isWhole ? gap : newSurplus, steadySince = next;
  return surplus >= gap - TicksPerMillisecond || newSurplus < -ShortestStall || int64_t(next - steadySince) >= Settling;
}

std::vector<LateAudio::Block> LateAudio::Place(const Stamp& end) {
  const Stamp first = blocks.front().stamp;
  Stamp stamp = first.Later(-std::clamp<int64_t>(surplus, 0, int64_t(first.time - end.time)));
  for (Block& block : blocks) block.stamp = std::exchange(stamp, stamp.Later(block.duration));
  return std::exchange(blocks, {});
}

} // namespace orva
