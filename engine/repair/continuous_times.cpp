#include "engine/repair/continuous_times.h"

#include "engine/stream_times.h"

#include <algorithm>
#include <utility>

namespace orva::repair {

using namespace source;

namespace {

constexpr int64_t FarthestBack = TicksPerSecond / 2; // DTS rise, but for the guesses of some demuxers.

} // namespace

ContinuousTimes::ContinuousTimes(PacketsAhead& packets, const std::vector<Track>& tracks, int64_t shift)
    : packets(packets), shifts({shift}) {
  for (const Track& track : tracks) lanes.push_back({track, shift});
}

int64_t ContinuousTimes::Lane::LeastJump() const {
  return hasGuessedTimes ? std::max(FarthestBack, MostReordered * duration) : FarthestBack;
}

// A frame is shown before some that came earlier, but never before all of the last ones.
bool ContinuousTimes::Lane::IsBehindAll(const SourcePacket& packet) const {
  if (!hasGuessedTimes) return true;
  return pts.size() > MostReordered && packet.Pts() + shift < std::ranges::min(pts) - FarthestBack;
}

// After a jump, the PTS of a frame may still be one from before it.
int64_t ContinuousTimes::Lane::PtsOf(const SourcePacket& packet) const {
  const int64_t time = TimeOf(packet), pts = packet.Pts();
  return pts - time > LeastJump() ? time : pts;
}

bool ContinuousTimes::Place(SourcePacket& packet, int64_t longestPause) {
  Lane& lane = lanes[size_t(packet.Stream())];
  if (lane.role == Role::Follows) lane.shift = shifts.back();
  const bool hasJumped = lane.role == Role::Leads && lane.last != NoTime && ChooseShift(lane, packet, longestPause);
  packet.Shift(lane.shift);
  Pass(lane, packet, hasJumped);
  return hasJumped;
}

void ContinuousTimes::Pass(Lane& lane, const SourcePacket& packet, bool hasJumped) {
  const int64_t time = DtsOf(packet), previous = std::exchange(lane.last, time),
                step = previous == NoTime ? 0 : time - previous;
  const int64_t usual = std::max(packet.Duration(), std::exchange(lane.step, step));
  isBehindGap = usual && step > usual + usual / 2;
  const int64_t duration = std::min(packet.Duration(), TicksPerSecond); // often unknown
  if (duration || !hasJumped) lane.duration = duration ? duration : std::clamp(step, int64_t(0), TicksPerSecond);
  const int64_t due = lane.TimeOf(packet) + duration;
  lane.next = lane.hasGuessedTimes && !hasJumped ? std::max(lane.next, due) : due;
  lane.end = std::max(lane.end, lane.PtsOf(packet) + duration);
  if (hasJumped) lane.pts.clear();
  if (lane.hasGuessedTimes) lane.pts.push_back(packet.Pts());
  if (lane.pts.size() > MostReordered + 1) lane.pts.pop_front();
  if (lane.role == Role::Leads) end = std::max(end, time + duration);
}

// If another track has jumped already, its shift fits this one, too. An earlier shift fits where the file goes on as
// before the jump. In all cases, the tracks soon have the same shift again.
bool ContinuousTimes::ChooseShift(Lane& lane, const SourcePacket& packet, int64_t longestPause) {
  constexpr int64_t Interleaving = 2 * TicksPerSecond;
  // Where only the PTS are known, frames come in another order.
  const int64_t mostOverlap = lane.hasGuessedTimes ? FarthestBack / 2 : TicksPerSecond / 50;
  const auto misfitOf = [&](int64_t shift) { return std::abs(lane.Lateness(packet, shift)); };
  const int64_t lateness = lane.Lateness(packet, lane.shift);
  const bool isLeftBehind = end - lastJump > Interleaving;
  if (lane.shift != shifts.back() && (isLeftBehind || misfitOf(shifts.back()) < std::abs(lateness))) {
    if (isLeftBehind && lane.shift > shifts.back()) return UseFromNowOn(lane.shift), false; // It can't step back.
    lane.shift = shifts.back();
    return true;
  }
  if (std::abs(lateness) <= lane.LeastJump() || (lateness < 0 && !lane.IsBehindAll(packet))) return false;
  const int64_t best = std::ranges::min(shifts, {}, misfitOf);
  // A track that has only lost something comes back to where the others are.
  const bool catchesUp = lateness > 0 && DtsOf(packet) + lane.shift <= end;
  const bool goesOn = !catchesUp && misfitOf(best) <= FarthestBack, isStray = !goesOn && BeginsStray(lane, packet);
  const bool isPause = lateness > 0 && DtsOf(packet) + lane.shift <= end + longestPause;
  if (isPause && !goesOn && !isStray) return false;
  lane.shift = goesOn && lane.Lateness(packet, best) > -mostOverlap
                   ? best
                   : ShiftBehindJump(packet, /*mayBeAlone=*/isStray || goesOn);
  UseFromNowOn(lane.shift);
  return true;
}

void ContinuousTimes::UseFromNowOn(int64_t shift) {
  constexpr size_t MostShifts = 4;
  std::erase(shifts, shift);
  shifts.push_back(shift);
  if (shifts.size() > MostShifts) shifts.pop_front();
  lastJump = end;
}

// Returns whether only a few packets are off: after a damaged stamp, or a block in the place of another, the times jump
// back to where the track would go on. Where only the PTS are known, some frames also go back after a pause.
bool ContinuousTimes::BeginsStray(const Lane& lane, const SourcePacket& packet) {
  constexpr int64_t MostBytes = 16 << 20;
  const int64_t lateness = lane.Lateness(packet, lane.shift);
  int64_t bytes = 0, last = lateness;
  int returned = 0;
  for (size_t place = 0; bytes < MostBytes; ++place) {
    const SourcePacket* const next = packets.Ahead(place);
    if (!next) break;
    bytes += next->libav->size;
    if (next->Stream() != packet.Stream()) continue;
    const int64_t then = lane.Lateness(*next, lane.shift), step = then - std::exchange(last, then);
    const bool hasReturned = then > -FarthestBack && (lateness < 0 || then < lateness);
    returned += hasReturned;
    if (lane.hasGuessedTimes ? returned > MostReordered : std::abs(step) > FarthestBack) return hasReturned;
  }
  return false;
}

// All tracks go on together, as soon as each of them can. Packets from before the jump may still be to come, and frames
// that are shown before the first one. A damaged stamp concerns one track alone, and so may a stray block.
int64_t ContinuousTimes::ShiftBehindJump(const SourcePacket& packet, bool mayBeAlone) {
  constexpr size_t EnoughAhead = 100; // packets of all tracks
  struct Passed : Lane {
    int64_t own = NoTime, clock = 0; // the shift for this track alone, and the stored time of its last packet since
  };
  std::vector<Passed> passed;
  for (const Lane& lane : lanes) passed.push_back({lane});
  Passed& first = passed[size_t(packet.Stream())];
  first.clock = first.TimeOf(packet);
  const auto pass = [&](const SourcePacket& next) {
    if (size_t(next.Stream()) >= passed.size()) return;
    Passed& lane = passed[size_t(next.Stream())];
    const int64_t time = lane.TimeOf(next), pts = lane.PtsOf(next);
    const int64_t lateness = std::abs(lane.Lateness(next, lane.shift)), distance = std::abs(time - first.clock);
    // A packet that is nearer to its own track than to the jump only follows a loss.
    const int64_t tolerance = lateness > lane.LeastJump() ? FarthestBack : 0;
    const bool hasJumped = lateness > FarthestBack / 2 && distance < lateness + tolerance;
    if (lane.own == NoTime && !hasJumped) {
      lane.next = std::max(lane.next, time + lane.shift + next.Duration());
      lane.end = std::max(lane.end, pts + lane.shift + next.Duration());
    } else if (lane.own == NoTime || std::abs(time - lane.clock) <= lane.LeastJump()) {
      lane.own = std::max(lane.own, lane.end - pts);
      lane.clock = time;
    }
  };
  pass(packet);
  for (size_t place = 0; place < EnoughAhead; ++place)
    if (const SourcePacket* const next = packets.Ahead(place)) pass(*next);
  int64_t shift = NoTime;
  for (const Passed& lane : passed) {
    if (lane.role != Role::Leads || lane.last == NoTime) continue;
    if (lane.own == NoTime)
      return mayBeAlone ? -lanes[size_t(packet.Stream())].Lateness(packet, 0) : end - DtsOf(packet);
    shift = std::max(shift, lane.own);
  }
  return shift;
}

} // namespace orva::repair
