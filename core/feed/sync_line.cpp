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

int64_t SyncLine::Place(const Input& input) {
  Stream& its = streams[input.stream];
  if (input.stream == leader && its.section != input.section) usualLead = 0; // which was that before a pause
  const bool isFirst = its.section != input.section; // which may overlap with what came before a pause
  const int64_t shift = input.isStamped ? ChooseShift(input) : its.shift;
  if (shift != its.shift) {
    // Behind an outage it may take a step of the clock too early, which it shows itself later.
    its.leap = std::max<int64_t>(std::min(input.time + shift - its.end, shift - its.shift), 0);
    its.shiftBefore = std::exchange(its.shift, shift);
  }
  const bool runsOn = std::abs(input.time + shift - its.ranTo - (input.arrival - its.ranAt)) <= MostJitter;
  if (isFirst) its.leap = runsOn ? std::optional<int64_t>(0) : std::nullopt;
  its.arrival = input.arrival;
  its.section = input.section;
  // After each loss of signal, devices count from 0.0 again. That stamp means "now", and the next one goes on from
  // there.
  if (!input.isStamped) return std::max(input.time, isFirst ? 0 : its.latest + 1);
  return std::clamp<int64_t>(input.time + shift, 0, Latest);
}

int64_t SyncLine::ChooseShift(const Input& input) {
  Stream& its = streams[input.stream];
  const auto& [stream, section, time, now, isStamped, canBegin] = input;
  const int64_t reached = std::max(now + usualLead, its.end);
  if (its.section != section) {
    // Late audio may still be from before a jump that the video has shown already. Video that counts from 0 beside
    // audio with the time of day: each has a clock of its own. And one may have stood still in a pause.
    const auto isShared = [&](int64_t shift) {
      const int64_t place = time + shift;
      return place >= std::max(start.value_or(place) - SameClock, its.end - LongestOverlap) &&
             place <= reached + SameClock;
    };
    for (const int64_t shift : {newestShift, its.shift})
      if (isShared(shift)) return shift;
    return newestShift = std::max(its.end, now + usualLead) - time;
  }
  if (stream == Data) return newestShift;

  const int64_t outage = now - its.arrival, present = std::max(its.end, its.latest + outage);
  const int64_t expected = outage < TicksPerSecond ? its.end : present; // a short one is only a busy machine
  // Behind a stall, it goes on where it has ended.
  const auto missedBy = [&](int64_t shift) {
    return std::min(std::abs(time + shift - present), std::abs(time + shift - its.end));
  };
  const int64_t miss = missedBy(its.shift);
  // Behind wrong stamps, it goes on where it last ran on. Of a backlog, two blocks come at once.
  const auto returnsBy = [&](int64_t shift) {
    const int64_t step = time + shift - its.ranTo, blocks = 2 * (its.end - its.latest);
    return miss > MostJitter && step >= 0 && step <= std::max(now - its.ranAt, blocks) + MostJitter;
  };
  if (missedBy(newestShift) + MostJitter < miss) return newestShift; // another stream has shown the step
  for (const int64_t shift : {its.shiftBefore, its.shift})
    if (returnsBy(shift)) return its.leap = 0, newestShift = shift;
  const int64_t place = time + its.shift, gap = place - its.end;
  if (std::abs(gap) <= MostJitter) its.ranTo = place, its.ranAt = now;
  const bool leaps = gap > outage + MostJitter / 2; // else the gap may be an outage
  if (place > reached + longestLeap) {
    LogJump(place - expected);
    return newestShift = expected - time;
  }

  // A step back that only makes up for the latest leap is left as it is, since these stamps were wrong, and so may the
  // first one of the sound have been. But the clock was ahead where both picture and sound have leapt.
  const bool stepsBack = place < its.latest - LeastStepBack(stream, canBegin);
  const auto isClocks = [&](const Stream& one) {
    return (&one == &streams[Video]) != (stream == Video) && std::abs(one.leap.value_or(0) - *its.leap) < MostJitter;
  };
  const bool makesUp = its.leap ? std::abs(gap + *its.leap) <= MostJitter && std::ranges::none_of(streams, isClocks)
                                : stream != Video && now - place < SameClock;
  if (stepsBack && !makesUp) return newestShift = expected - time;
  if (stepsBack || !its.leap) its.leap = 0;
  if (leaps) its.leap = gap;
  return its.shift;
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
  its.shift = ShiftOf(stream);
  if (!start) start = time;
  if (stream != Data) FollowLead(time - arrival, arrival);
  its.hasBegun = true;
  its.latest = time;
  // Frames that go back a little may only jitter. For a second the line still ends where it would have without that,
  // and audio that comes after them shows whether the clock was set.
  const int64_t end = time + duration, lag = its.end - end;
  its.behind = stream == Video && lag > 0 && lag <= LeastStepBack(Video, false) ? its.behind + duration : 0;
  its.end = its.behind && its.behind < TicksPerSecond ? its.end + duration : end;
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
  const int64_t audioEnd = std::ranges::max_element(streams, streams + MaxTracks, {}, &Stream::end)->end;
  return leader == Video && audioEnd <= streams[Video].end + AudioAhead ? streams[Video].end : audioEnd;
}

} // namespace orva
