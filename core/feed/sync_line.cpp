#include "core/feed/sync_line.h"

#include "core/runtime/log.h"
#include "core/stamp.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace orva {
namespace {

constexpr int64_t MostJitter = TicksPerSecond / 10; // between two stamps of one clock

} // namespace

// Behind a stall, a stream goes on where it has ended. Behind an outage, it does after the time that has passed.
int64_t SyncLine::Reached::Misses(int64_t place, int64_t now) const {
  return std::min(std::abs(place - end), std::abs(place - Present(now)));
}

int64_t SyncLine::Place(const Input& input) {
  Stream& its = streams[input.stream];
  const bool isFirst = its.section != input.section; // which may overlap with what came before a pause
  its.section = input.section;
  if (input.stream == leader && isFirst) usualLead = 0; // which was that before a pause
  // After each loss of signal, devices count from 0.0 again. That stamp means "now", and the next one goes on from
  // there. Clips that are fed faster than they play are ahead of the clock, and follow each other without a gap.
  const bool isAhead = std::exchange(its.isStamped, input.isStamped) && input.time <= its.now.latest;
  const int64_t next = isAhead ? its.now.end : its.now.latest + 1;
  if (!input.isStamped) return std::max(input.time, isFirst ? 0 : next);

  const Reached& leading = streams[leader].now;
  if (!std::exchange(its.hasStamps, true) && Has(leader)) // it may be late
    its.now = {leading.latest, *start - SameClock, leading.arrival};
  ReturnFromWrongStamps(its, input);
  const Reached before = its.now;
  its.now.shift = ChooseShift(input, isFirst);
  const int64_t place = input.time + its.now.shift;
  if (Has(leader) && (its.now.shift != before.shift || before.Misses(place, input.arrival) > MostJitter))
    its.earlier.push_back(before);
  return std::clamp<int64_t>(place, 0, Latest);
}

// If a stream goes on from where it was before a leap, the stamps since then were wrong.
void SyncLine::ReturnFromWrongStamps(Stream& its, const Input& input) {
  constexpr int64_t Longest = TicksPerSecond / 2;
  const auto missedBy = [&](const Reached& one) { return one.Misses(input.time + one.shift, input.arrival); };
  const int64_t doubt = its.now.shift == streams[leader].now.shift ? MostJitter / 2 : 0; // Both streams show it.
  const int64_t miss = std::min(missedBy(its.now) - doubt, MostJitter);
  const auto found = std::ranges::find_if(its.earlier, [&](const Reached& one) { return missedBy(one) < miss; });
  if (found != its.earlier.end()) {
    if (newestShift == its.now.shift) newestShift = found->shift;
    its.now = *found;
    its.earlier.erase(found, its.earlier.end());
  }
  std::erase_if(its.earlier, [](const Reached& one) { return one.since >= Longest; });
}

int64_t SyncLine::ChooseShift(const Input& input, bool isFirst) {
  const Stream& its = streams[input.stream];
  const auto& [stream, section, time, now, isStamped, canBegin] = input;
  const int64_t end = its.now.end, present = its.now.Present(now), reached = std::max(now + usualLead, end);
  if (stream == Data) return newestShift;

  // Another stream may have shown that the clock was set.
  const int64_t place = time + its.now.shift, miss = its.now.Misses(place, now), shared = time + newestShift;
  const bool isBetween = shared >= end - MostJitter && shared <= present + MostJitter;
  if (miss > MostJitter && (isBetween || its.now.Misses(shared, now) + MostJitter < miss)) return newestShift;

  // What came first may have been late, and from before that. The leader's clock then tells by how much.
  const int64_t leading = streams[leader].now.shift, lateness = its.now.Misses(time + leading, now);
  if (streams[leader].isStamped && miss > MostJitter + lateness && lateness < SameClock) return newestShift = leading;

  const int64_t mostAhead = !its.hasBegun ? LatestBeginning : isFirst ? SameClock : longestLeap;
  const int64_t mostBack = isFirst ? LongestOverlap : LeastStepBack(stream, canBegin);
  const int64_t newest = stream == Video ? its.now.latest : std::max(its.now.latest, end - MostJitter);
  const bool stepsBack = place < newest - mostBack;
  if (!stepsBack && place <= reached + mostAhead) return its.now.shift;
  // Its first stamps were wrong, or it has followed another stream too early, and now shows the same step itself.
  const auto hasRoom = [&](const Reached& one) {
    return (one.end < *start || one.shift != its.now.shift) && place >= one.end - MostJitter;
  };
  if (stepsBack && std::ranges::any_of(its.earlier, hasRoom)) return its.now.shift;

  const bool isOutage = now - its.now.arrival >= TicksPerSecond; // a shorter one is only a busy machine
  const int64_t expected = isFirst ? reached : isOutage ? present : end;
  if (!isFirst) LogJump(place - expected);
  return newestShift = expected - time;
}

void SyncLine::LogJump(int64_t span) {
  constexpr int MostLogged = 10;
  if (++loggedJumps <= MostLogged)
    WriteLog("The times of the host jump by %.3f s, which are left out", TicksToSeconds(span));
}

// Packets with B-frames come in the order of decoding, in which a key frame never goes back.
int64_t SyncLine::LeastStepBack(uint32_t stream, bool canBegin) const {
  constexpr int64_t MostReordered = 10; // frames
  if (stream != Video) return MostJitter;
  return std::clamp(canBegin ? 0 : MostReordered * framePeriod, TicksPerSecond / 4, TicksPerSecond);
}

void SyncLine::Note(uint32_t stream, int64_t time, int64_t arrival, int64_t duration) {
  Stream& its = streams[stream];
  if (!its.hasBegun) its.now.shift = newestShift;
  if (!start) start = time;
  if (stream != Data) FollowLead(time - arrival, arrival);
  // What a mix has brought lasts as long as its shortest input, and the next one may come later.
  const int64_t step = time - its.now.latest, passed = step > MostJitter ? duration : std::max(step, duration);
  its.hasBegun = true;
  its.now.latest = time;
  its.now.arrival = arrival;
  // Frames that go back a little may only jitter. For a second the line still ends where it would have without that,
  // and audio that comes after them shows whether the clock was set.
  const int64_t end = time + duration, lag = its.now.end - end;
  its.behind = stream == Video && lag > 0 && lag <= LeastStepBack(Video, false) ? its.behind + duration : 0;
  its.now.end = its.behind && its.behind < TicksPerSecond ? its.now.end + duration : end;
  for (Reached& one : its.earlier) one.end += passed, one.since += passed;
}

// Late input says little about the clock: after a stall, the oldest frame may come first and then the newest.
void SyncLine::FollowLead(int64_t lead, int64_t arrival) {
  constexpr int64_t Memory = 60 * TicksPerSecond, LongestStep = TicksPerSecond / 10;
  const int64_t step = std::clamp<int64_t>(arrival - std::exchange(latestArrival, arrival), 0, LongestStep);
  usualLead = std::max(lead, usualLead - int64_t(double(usualLead - lead) * double(step) / double(Memory)));
}

// Audio that ends up to AudioAhead later is the usual overhang of its last block, and the seam trims it; beyond that
// the video had stalled (frames until 10.0 s, audio until 13.0 s).
int64_t SyncLine::End() const {
  constexpr int64_t AudioAhead = TicksPerSecond / 4;
  const int64_t audioEnd =
      std::ranges::max_element(streams, streams + MaxTracks, {}, [](auto& one) { return one.now.end; })->now.end;
  return leader == Video && audioEnd <= streams[Video].now.end + AudioAhead ? streams[Video].now.end : audioEnd;
}

} // namespace orva
