#include "companions/engine/repair/continuous_times.h"

#include "companions/engine/stream_times.h"

#include <algorithm>
#include <utility>

namespace orva::repair {

using namespace source;

namespace {

constexpr int64_t FarthestBack = TicksPerSecond / 2; // Decode times rise, but for the guesses of some demuxers.
constexpr int64_t Interleaving = 2 * TicksPerSecond;

} // namespace

ContinuousTimes::ContinuousTimes(PacketsAhead& packets, const std::vector<Track>& tracks, int64_t shift,
                                 int64_t longestPause)
    : packets(packets), longestPause(longestPause), newestShift(shift) {
  for (const Track& track : tracks) lanes.push_back({track, shift});
}

ContinuousTimes::Change ContinuousTimes::Place(SourcePacket& packet) {
  Lane& lane = lanes[size_t(packet.Stream())];
  Change change = Change::None;
  if (lane.role == Role::Follows) {
    lane.shift = newestShift;
  } else if (lane.lastKept != NoTime) {
    const bool followsJump = lane.shift != newestShift; // of another track
    if (!followsJump && IsStampDamaged(lane, packet)) {
      packet.Shift(lane.lastStored + lane.lastStep - packet.DecodeTime());
      change = Change::DamagedStamp;
    } else if (CloseJump(lane, packet)) {
      change = Change::Jump;
    }
  }
  const int64_t previous = std::exchange(lane.lastStored, packet.DecodeTime());
  const int64_t step = previous == NoTime ? 0 : packet.DecodeTime() - previous;
  const int64_t usual = std::max(packet.Duration(), std::exchange(lane.lastStep, step));
  isBehindGap = usual && step > usual + usual / 2;
  packet.Shift(lane.shift);
  return change;
}

void ContinuousTimes::Keep(const SourcePacket& packet) {
  Lane& lane = lanes[size_t(packet.Stream())];
  const int64_t duration = std::min(packet.Duration(), TicksPerSecond);
  lane.lastKept = packet.DecodeTime();
  lane.end = std::max(lane.end, packet.PresentationTime() + duration);
  if (lane.role == Role::Leads) end = std::max(end, packet.DecodeTime() + duration);
}

// Behind a damaged stamp the track soon goes on from before, so that there is a step back. So it does behind a block of
// the disk that lies in the place of another. That must move nothing that follows against the other tracks. Several
// packets of audio may share a stamp.
bool ContinuousTimes::IsStampDamaged(const Lane& lane, const SourcePacket& packet) {
  constexpr size_t MostAhead = 500; // packets of all tracks
  constexpr int64_t MostDamaged = 16, LongestBlock = 2 * TicksPerSecond, Tolerance = FarthestBack / 2;
  const int64_t time = packet.DecodeTime();
  const int64_t usual = lane.hasGuessedTimes ? std::max(FarthestBack, MostReordered * lane.lastStep) : FarthestBack;
  if (lane.lastStep <= 0 || std::abs(time - lane.lastStored) <= usual) return false;
  // A block has more packets of audio than of video, and all tracks must agree on it. Guessed steps don't tell its
  // length.
  const int64_t mostSteps = lane.hasGuessedTimes ? MostDamaged : std::max(MostDamaged, LongestBlock / lane.lastStep);
  int64_t steps = 1;
  for (size_t place = 0; place < MostAhead && steps <= mostSteps; ++place) {
    const SourcePacket* const next = packets.Ahead(place);
    if (!next) return false;
    if (next->Stream() != packet.Stream()) continue;
    const bool goesOn = std::abs(next->DecodeTime() - lane.lastStored - ++steps * lane.lastStep) < Tolerance;
    if (goesOn && (time < lane.lastStored || next->DecodeTime() < time)) return true;
  }
  return false;
}

// No frame is shown before all of those that came last, however slow they are.
bool ContinuousTimes::Jumps(const Lane& lane, const SourcePacket& packet) const {
  const int64_t time = packet.DecodeTime() + lane.shift;
  const bool goesBack =
      lane.hasGuessedTimes
          ? lane.shown.size() > MostReordered && packet.PresentationTime() < std::ranges::min(lane.shown) - FarthestBack
          : time < lane.lastKept - FarthestBack;
  return goesBack || time > end + longestPause;
}

// The others follow the first track to jump, and so stay in sync.
bool ContinuousTimes::CloseJump(Lane& lane, const SourcePacket& packet) {
  const bool hasJumped = Jumps(lane, packet);
  if (hasJumped) lane.shown.clear();
  if (lane.hasGuessedTimes) lane.shown.push_back(packet.PresentationTime());
  if (lane.shown.size() > MostReordered + 1) lane.shown.pop_front();
  if (!hasJumped) return false;
  const bool isFirst = lane.shift == newestShift;
  if (isFirst || std::abs(packet.DecodeTime() + newestShift - end) > Interleaving)
    newestShift = ShiftBehindJump(packet);
  lane.shift = newestShift;
  return true;
}

// All tracks go on together, as soon as each of them can. Packets from before the jump may still be to come, and frames
// that are shown before the first one.
int64_t ContinuousTimes::ShiftBehindJump(const SourcePacket& packet) {
  constexpr size_t EnoughAhead = 100; // packets of all tracks
  std::vector<int64_t> ends, shifts;
  for (const Lane& lane : lanes) {
    ends.push_back(lane.end);
    shifts.push_back(lane.role == Role::Leads && lane.lastKept != NoTime ? NoTime : -FarthestTime);
  }
  const auto pass = [&](const SourcePacket& next) {
    const size_t index = size_t(next.Stream());
    if (index >= lanes.size() || shifts[index] == -FarthestTime) return;
    if (shifts[index] != NoTime || Jumps(lanes[index], next))
      shifts[index] = std::max(shifts[index], ends[index] - next.PresentationTime());
    else
      ends[index] = std::max(ends[index], next.PresentationTime() + lanes[index].shift + next.Duration());
  };
  shifts[size_t(packet.Stream())] = lanes[size_t(packet.Stream())].end - packet.PresentationTime();
  for (size_t place = 0; place < EnoughAhead; ++place)
    if (const SourcePacket* const next = packets.Ahead(place)) pass(*next);
  return std::ranges::count(shifts, NoTime) ? end - packet.DecodeTime() : std::ranges::max(shifts);
}

} // namespace orva::repair
