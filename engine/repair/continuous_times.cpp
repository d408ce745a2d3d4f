#include "engine/repair/continuous_times.h"

#include "engine/api/file_tracks.h"
#include "engine/stream_times.h"

#include <algorithm>
#include <utility>

namespace orva::repair {

void ContinuousTimes::Place(StoredPackets::Packet& packet) {
  constexpr int64_t LongestStray = TicksPerSecond; // One time may be that of several packets of audio.
  const int64_t end = std::ranges::max(lanes, {}, &Lane::end).end;
  Lane& lane = lanes[packet.track];
  // Packets from before a jump may still be to come, and the file may go back to where it was.
  const auto goesOn = [&](int64_t by) { return GoesOn(packet.dts + by - lane.last, /*waited=*/0); };
  int64_t by = lane.hasBegun && !goesOn(shift) && goesOn(previousShift) ? previousShift : shift;
  const int64_t time = packet.dts + by, step = time - lane.last;
  packet.hasJumped = lane.hasBegun && (step < -MostStepBack || time > end + LongestPause);
  packet.isBehindStrays = packet.hasJumped && lane.last - lane.stepEnd < LongestStray && time >= lane.stepStart &&
                          time < lane.stepStart + MostStepAhead;
  if (packet.hasJumped && !packet.isBehindStrays) {
    previousShift = std::exchange(shift, end - packet.dts);
    by = shift;
  }
  packet.Shift(by);
  packet.stepsAhead = !packet.hasJumped && step > MostStepBack;
  if (packet.stepsAhead) std::tie(lane.stepStart, lane.stepEnd) = std::pair(lane.last, packet.dts);
  lane.hasBegun = true;
  lane.last = packet.dts;
  lane.end = packet.dts + packet.duration;
}

} // namespace orva::repair
