#include "companions/engine/network/source/rtp_times.h"

#include "companions/engine/ticks.h"

#include <algorithm>
#include <cstdlib>

namespace orva::source {
namespace {

constexpr int64_t Millisecond = TicksPerSecond / 1000;
// Differences below it are followed at once. Above it, a report may be a false one, which the next will correct.
constexpr int64_t Tolerance = 100 * Millisecond;
constexpr int64_t LongestReportPeriod = 10 * TicksPerSecond;

} // namespace

int64_t RtpTimes::Correct(const Packet& packet) {
  if (packet.kind == StreamKind::Data) return packet.time + (tracks.empty() ? 0 : tracks.begin()->second.shift);
  const auto [entry, isNew] = tracks.try_emplace(packet.stream);
  Track& track = entry->second;
  if (isNew) {
    track = {packet.kind == StreamKind::Video, packet.isReported, FirstShift(packet)};
    track.usualStep = packet.period;
    track.newest = packet.time + track.shift;
    track.mostLead = track.newest - packet.arrival;
  }
  const int64_t elapsed = isNew ? 0 : packet.arrival - track.arrival;
  Steer(track, elapsed, packet.arrival);
  int64_t step = packet.time + track.shift - track.newest;
  if (!isNew && HasMoved(track, packet, step)) {
    const int64_t likely = elapsed > Tolerance + track.usualStep ? elapsed : track.usualStep;
    track.shift += likely - step;
    step = likely;
    lastMove = packet.arrival;
  } else if (!packet.reorderDepth && step > 0) {
    track.usualStep = step;
  }
  const int64_t time = packet.time + track.shift;
  track.isReported = packet.isReported;
  track.arrival = packet.arrival;
  track.newest = std::max(track.newest, time);
  track.mostLead = std::max(track.mostLead, time - packet.arrival);
  return time;
}

int64_t RtpTimes::FirstShift(const Packet& packet) const {
  // Without reports the first packets of all streams have the time 0, whenever they come.
  constexpr int64_t MostSkew = 300 * Millisecond;
  const auto other = std::ranges::find_if(tracks, [&](const auto& entry) { return entry.first != packet.stream; });
  if (other == tracks.end()) return 0;
  const Track& known = other->second;
  const int64_t expected = known.newest + packet.arrival - known.arrival;
  const bool isTogether = std::abs(packet.time + known.shift - expected) < MostSkew;
  return isTogether || (packet.isReported && known.isReported) ? known.shift : expected - packet.time;
}

void RtpTimes::Steer(Track& track, int64_t elapsed, int64_t now) const {
  constexpr int64_t MostGap = 3 * TicksPerSecond; // beyond it, the two have no clock in common
  constexpr int64_t TimeConstant = 4 * TicksPerSecond;
  const auto audio = std::ranges::find_if(tracks, [](const auto& entry) { return !entry.second.isVideo; });
  if (!track.isVideo || !track.isReported || audio == tracks.end() || !audio->second.isReported) return;
  const int64_t gap = audio->second.shift - track.shift;
  if (std::abs(gap) > MostGap || (std::abs(gap) > Tolerance && now - lastMove < LongestReportPeriod)) return;
  track.shift += gap * std::min(elapsed, Tolerance) / TimeConstant;
}

// Where media are missing, as much time has passed between the arrivals, or what arrives was late before.
bool RtpTimes::HasMoved(const Track& track, const Packet& packet, int64_t step) {
  const int64_t reordered = packet.reorderDepth * packet.period;
  if (packet.isReported && !track.isReported && !reordered) return std::abs(step - track.usualStep) > Millisecond;
  const int64_t lead = packet.time + track.shift - packet.arrival;
  return step < -reordered - Tolerance ||
         (step > 2 * track.usualStep + reordered + Tolerance && lead > track.mostLead + reordered + Tolerance);
}

} // namespace orva::source
