/*
 * Puts the packets of all streams on one timeline by adding a shift to each stream's times. The
 * first packet of a stream gets its shift from another stream already known; later ones keep it,
 * except that video is steered towards audio by the sender's reports and jumps are bridged.
 * Correct expects packets in the order of their arrival, and notes the report before it steers and
 * steers before it measures the step.
 */
#include "companions/engine/network/source/rtp_times.h"

#include "companions/engine/ticks.h"

#include <algorithm>
#include <cstdlib>

namespace orva::source {
namespace {

constexpr int64_t Millisecond = TicksPerSecond / 1000;
constexpr int64_t Tolerance = 100 * Millisecond;
constexpr int64_t LongestReportPeriod = 10 * TicksPerSecond;
// At the start, a server may send a whole GOP of old video after live audio.
constexpr int64_t MostSkew = 12 * TicksPerSecond;

} // namespace

int64_t RtpTimes::Correct(const Packet& packet) {
  // Data get a fresh shift each time and no track, so they never influence the others.
  if (packet.kind == StreamKind::Data) return packet.time + FirstShift(packet);
  const auto [entry, isNew] = tracks.try_emplace(packet.stream);
  Track& track = entry->second;
  if (isNew) {
    // The new track is already in the map here, but FirstShift passes over the packet's own
    // stream.
    track = {packet.kind == StreamKind::Video, FirstShift(packet)};
    track.usualStep = packet.period;
    track.newest = packet.time + track.shift;
    track.mostLead = track.newest - packet.arrival;
  }
  const int64_t elapsed = isNew ? 0 : packet.arrival - track.arrival;
  NoteReport(track, packet);
  Steer(track, elapsed, packet);
  int64_t step = packet.time + track.shift - track.newest;
  if (!isNew && HasMoved(track, packet, step)) {
    // With a usual step of 40 ms, a jump of 5 s that arrives 45 ms after the last packet becomes
    // 40 ms, and the shift falls by 4960 ms. After a real pause the time between arrivals counts
    // instead.
    const int64_t likely = elapsed > Tolerance + track.usualStep ? elapsed : track.usualStep;
    track.shift += likely - step;
    step = likely;
    lastMove = packet.arrival;
  } else if (!packet.reorderDepth && step > 0) {
    // Reordered times go back and forth, so their steps tell nothing about the usual one.
    track.usualStep = step;
  }
  const int64_t time = packet.time + track.shift;
  track.arrival = packet.arrival;
  track.newest = std::max(track.newest, time);
  track.mostLead = std::max(track.mostLead, time - packet.arrival);
  return time;
}

int64_t RtpTimes::FirstShift(const Packet& packet) const {
  constexpr int64_t LikelySkew = 300 * Millisecond;
  const auto other = std::ranges::find_if(tracks, [&](const auto& entry) { return entry.first != packet.stream; });
  if (other == tracks.end()) return 0;
  const Track& known = other->second;
  // Where the other stream would be by now, judging by arrival. A common zero is preferred to
  // reports, and reports to this guess.
  const int64_t expected = known.newest + packet.arrival - known.arrival;
  const int64_t skew = std::abs(packet.time + known.shift - expected);
  if (packet.countsFromCommonZero && skew < MostSkew) return known.shift;
  if (packet.senderZero != NoTime && known.senderZero != NoTime)
    return known.shift + packet.senderZero - known.senderZero;
  // The first packets of all streams have the time 0, whenever they come.
  return skew < LikelySkew ? known.shift : expected - packet.time;
}

void RtpTimes::NoteReport(Track& track, const Packet& packet) {
  constexpr int64_t MostDrift = 20 * Millisecond; // from one report to the next
  const bool isFirst = track.senderZero == NoTime;
  // Each report is compared with the last, so slow drift doesn't start the wait anew.
  if (isFirst || std::abs(packet.senderZero - track.senderZero) > MostDrift) track.agreedSince = packet.arrival;
  track.senderZero = packet.senderZero;
}

void RtpTimes::Steer(Track& track, int64_t elapsed, const Packet& packet) const {
  constexpr int64_t TimeConstant = 4 * TicksPerSecond, SmallestPart = 4; // of the time that passes
  const auto audio = std::ranges::find_if(tracks, [](const auto& entry) { return !entry.second.isVideo; });
  if (!track.isVideo || track.senderZero == NoTime || audio == tracks.end() || audio->second.senderZero == NoTime)
    return;
  const Track& sound = audio->second;
  // Positive if video has to move later. Both shifts are compared on the sender's clock.
  const int64_t gap = sound.shift - sound.senderZero + track.senderZero - track.shift;
  if (std::abs(gap) > MostSkew) return; // the two have no clock in common
  const int64_t agreedSince = std::max({track.agreedSince, sound.agreedSince, lastMove});
  const bool isLikely = !packet.countsFromCommonZero && std::abs(gap) <= Tolerance;
  if (!isLikely && packet.arrival - agreedSince < LongestReportPeriod) return;
  // For 40 ms that pass, a gap of 80 ms moves video by 0.8 ms, and one of 2 s by 10 ms, a quarter
  // of the time, instead of 20.
  const int64_t time = std::min(elapsed, Tolerance), most = time / SmallestPart;
  track.shift += std::clamp(gap * time / TimeConstant, -most, most);
}

// Where media are missing, as much time has passed between the arrivals, or what arrives was late before.
bool RtpTimes::HasMoved(const Track& track, const Packet& packet, int64_t step) {
  // At a usual step and period of 40 ms and a depth of 2, a step forward must exceed 260 ms. It
  // must also outrun the arrivals, so a plain pause isn't a jump.
  const int64_t reordered = packet.reorderDepth * packet.period;
  const int64_t lead = packet.time + track.shift - packet.arrival;
  return step < -reordered - Tolerance ||
         (step > 2 * track.usualStep + reordered + Tolerance && lead > track.mostLead + reordered + Tolerance);
}

} // namespace orva::source
