#include "engine/repair/continuous_times.h"

#include "engine/stream_times.h"

#include <algorithm>
#include <utility>

namespace orva::repair {

void ContinuousTimes::Place(StoredPackets::Packet& packet) {
  constexpr int64_t LongestPause = 3600 * TicksPerSecond; // of a recorder without input
  const int64_t end = std::ranges::max(lanes, {}, &Lane::end).end;
  Lane& lane = lanes[packet.track];
  const auto goesOn = [&](int64_t by) {
    const int64_t time = packet.dts + by;
    return !lane.packets || (time > lane.last - MostStepBack && time < end + LongestPause);
  };
  packet.hasJumped = !goesOn(shift);
  const int64_t step = packet.dts + shift - lane.beforeLast;
  packet.isBehindStray = packet.hasJumped && lane.packets > 1 && step >= 0 && step < MostStepAhead;
  // Packets from before the jump may still be to come, and the file may go back to where it was.
  const bool isFromBefore = packet.hasJumped && !packet.isBehindStray && goesOn(previousShift);
  if (packet.hasJumped && !packet.isBehindStray && !isFromBefore)
    previousShift = std::exchange(shift, end - packet.dts);
  packet.Shift(isFromBefore ? previousShift : shift);
  lane = {lane.packets + 1, packet.dts, packet.isBehindStray ? lane.beforeLast : lane.last,
          packet.dts + packet.duration};
}

} // namespace orva::repair
