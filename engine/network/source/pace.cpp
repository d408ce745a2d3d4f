#include "engine/network/source/pace.h"

#include <algorithm>
#include <utility>

namespace orva::source {

// After a stall, such as a slow download, playback is delayed by it and doesn't catch up, since later packets would be
// as late. After a loss, it doesn't wait for the missing time.
int64_t Pace::Schedule(const InputPacket& packet, int64_t now) {
  constexpr int64_t MostLag = 2 * TicksPerSecond;
  const int64_t newOffset = now - packet.Dts(), lag = offset ? newOffset - *offset : INT64_MAX;
  if (lag > (packet.arrival == Arrival::Late ? 0 : MostLag) || packet.arrival == Arrival::AfterLoss) {
    *this = {};
    offset = newOffset;
  }
  if (packet.ahead) KeepDistance(*packet.ahead, now);
  return packet.Dts() + *offset;
}

void Pace::KeepDistance(int64_t ahead, int64_t now) {
  constexpr int64_t Window = 300 * TicksPerSecond, MostCorrection = Window / 1000; // nobody hears or sees as much
  constexpr int64_t Share = 4; // of the difference, since the effect shows a window later
  if (!windowStart) windowStart = correctedUntil = now;
  *offset -= correction * (now - std::exchange(correctedUntil, now)) / Window;
  least = std::min(least, ahead);
  if (now - *windowStart < Window) return;
  // In the first window it has yet to fill up.
  if (windows++ && !usual) usual = least;
  if (usual) correction = std::clamp((least - *usual) / Share, -MostCorrection, MostCorrection);
  windowStart = now;
  least = INT64_MAX;
}

} // namespace orva::source
