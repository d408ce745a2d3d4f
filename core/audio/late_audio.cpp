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

// A block that is longer than the gap can't have come late because of it.
std::optional<Stamp> LateAudio::Judge(Bytes audio, const Stamp& stamp, int64_t duration, const Stamp& end) {
  const int64_t gap = int64_t(stamp.time - end.time);
  const bool mayBeStall = end.IsForOutput() && gap > ShortestStall && duration <= gap;
  if (blocks.empty() && !mayBeStall) return JoinArrivals(end, stamp, duration);
  if (blocks.empty()) heard = surplus = 0, steadySince = stamp.time;
  blocks.push_back({{audio.begin(), audio.end()}, stamp, duration});
  heard += duration;
  return std::nullopt;
}

// If the next stamp goes back, the clock had jumped, and the host had not stalled.
std::vector<LateAudio::Block> LateAudio::Release(const Stamp& next, const Stamp& end) {
  constexpr int64_t Settling = TicksPerSecond / 4, MostOwed = 60 * TicksPerSecond;
  if (blocks.empty()) return {};
  const Stamp &first = blocks.front().stamp, &latest = blocks.back().stamp;
  const uint64_t paidUntil = end.time + uint64_t(heard); // if it was a stall
  const int64_t newSurplus = heard - int64_t(next.time - first.time);
  const bool stoodStillAgain = int64_t(next.time - latest.time) - blocks.back().duration >= Settling;
  if (newSurplus > surplus + TicksPerMillisecond || stoodStillAgain) surplus = newSurplus, steadySince = next.time;
  const bool isOver = next.section != first.section || next.time < latest.time || heard > MostOwed;
  const bool wasPaidBack = stoodStillAgain && int64_t(latest.time - paidUntil) <= ShortestStall;
  const bool isPaidBack = wasPaidBack || int64_t(next.time - paidUntil) <= TicksPerMillisecond;
  const bool wasAlone = newSurplus < -ShortestStall;
  const bool isSteady = int64_t(next.time - steadySince) >= Settling;
  if (!isOver && !isPaidBack && !wasAlone && !isSteady) return {};
  return Place(isPaidBack ? paidUntil : std::max(next.time, latest.time), end);
}

std::vector<LateAudio::Block> LateAudio::ReleaseAll(uint64_t next, const Stamp& end) {
  if (blocks.empty()) return {};
  std::vector<Block> released = Release(Stamp(blocks.back().stamp), end);
  return released.empty() ? Place(next, end) : released;
}

// Audio that was fed in one go, such as a short announcement, is heard from the time of that call on, or earlier if
// other audio follows too soon.
std::vector<LateAudio::Block> LateAudio::Place(uint64_t next, const Stamp& end) {
  const Stamp first = blocks.front().stamp;
  const uint64_t latestStart = next - std::min(next, uint64_t(heard));
  Stamp stamp = first.At(std::clamp(latestStart, end.time, first.time));
  for (Block& block : blocks) block.stamp = std::exchange(stamp, stamp.Later(block.duration));
  return std::exchange(blocks, {});
}

} // namespace orva
