#include "engine/repair/continuous_times.h"

#include "engine/stream_times.h"

#include <algorithm>
#include <utility>

namespace orva::repair {

bool ContinuousTimes::Place(containers::TrackPacket& packet) {
  constexpr int64_t LongestPause = 3600 * TicksPerSecond; // of a recorder without input
  Lane& lane = lanes[packet.track];
  const auto goesOn = [&](int64_t by) {
    const int64_t time = packet.dts + by;
    return !lane.hasBegun || (time > lane.last - MostStepBack && time < end + LongestPause);
  };
  const bool hasJumped = !goesOn(shift);
  // Packets from before the jump may still be to come, and the file may go back to where it was.
  const bool isFromBefore = hasJumped && goesOn(previousShift);
  if (hasJumped && !isFromBefore) previousShift = std::exchange(shift, end - packet.dts);
  packet.Shift(isFromBefore ? previousShift : shift);
  lane = {packet.dts, true};
  end = std::max(end, packet.dts + packet.duration);
  return hasJumped;
}

} // namespace orva::repair
