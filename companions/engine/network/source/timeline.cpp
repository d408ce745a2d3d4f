#include "companions/engine/network/source/timeline.h"

#include "companions/engine/stream_times.h"

#include <algorithm>

namespace orva::source {
namespace {

// Streams that share a clock are no further apart. At the start, a server may send a whole GOP of old video after live
// audio.
constexpr int64_t MostSkew = 3 * TicksPerSecond, MostFirstSkew = 12 * TicksPerSecond;
constexpr int64_t LeastDrift = 1000; // no two clocks drift apart by one part in so many
// Decode times of frames must differ in every container's time base. Packets of audio may be shorter than that.
constexpr int64_t LeastStep = TicksPerSecond / 1000, LeastAudioStep = 1;

} // namespace

void Timeline::Place(SourcePacket& packet, int64_t now, const Timing& timing) {
  Track& track = tracks[packet.Stream()];
  const int64_t sent = timing.hasDecodeTimes ? packet.DecodeTime() : packet.PresentationTime();
  const bool isFirst = track.lastTime == NoTime;
  const int64_t waited = now - track.lastArrival;
  const int64_t newest = track.newest + waited - waited / LeastDrift;
  const bool hasJumped = !isFirst && !GoesOn(sent + track.offset - track.lastTime, newest - track.lastTime);
  const bool beginsAnew = isFirst || (hasJumped && !timing.isOneLine);
  if (beginsAnew) {
    track.offset = FindOffset(track, sent, now, timing);
    track.pending = {};
  }
  const int64_t time = track.lastTime = sent + track.offset;
  track.newest = beginsAnew ? time : std::max(time, newest);
  track.lastArrival = latestArrival = now;
  latestTime = time;

  const int64_t shownLater = std::clamp<int64_t>(packet.PresentationTime() - sent, 0, MostStepAhead);
  int64_t decodeTime = timing.hasDecodeTimes ? time : DeriveDecodeTime(track, time, timing);
  const int64_t leastStep = timing.period ? LeastStep : LeastAudioStep;
  if (track.lastDecodeTime != NoTime) decodeTime = std::max(decodeTime, track.lastDecodeTime + leastStep);
  packet.libav->dts = track.lastDecodeTime = decodeTime;
  packet.libav->pts = std::max(time + shownLater, decodeTime);
  end = std::max(end, packet.libav->pts);
}

int64_t Timeline::FindOffset(const Track& track, int64_t time, int64_t now, const Timing& timing) const {
  constexpr int64_t Gap = TicksPerSecond / 10; // leaves room for frames that are decoded but not shown yet
  if (latestTime == NoTime) return std::max(now, end + Gap) - time;
  const int64_t expected = latestTime + now - latestArrival;
  const int64_t skew = track.lastTime == NoTime || timing.hasLongRuns ? MostFirstSkew : MostSkew;
  // Another stream of the same clock may have made this jump already.
  for (const auto& [index, other] : tracks)
    if (&other != &track && other.lastTime != NoTime &&
        (timing.isOneLine || std::abs(time + other.offset - expected) < skew) &&
        (track.lastTime == NoTime || other.offset != track.offset))
      return other.offset;
  return (track.lastTime == NoTime ? expected : std::max(expected, track.lastTime) + Gap) - time;
}

// The decode times of a stream are its presentation times in rising order, delayed by the reorder depth.
int64_t Timeline::DeriveDecodeTime(Track& track, int64_t time, const Timing& timing) {
  const size_t depth = std::min(size_t(timing.reorderDepth), size_t(MostReordered));
  if (track.pending.empty())
    for (size_t frames = 1; frames <= depth; ++frames) track.pending.push(time - int64_t(frames) * timing.period);
  // A stream that reorders more than its header says gets one more frame of delay each time it shows.
  const bool isTooLate = timing.period && track.lastDecodeTime != NoTime && time < track.lastDecodeTime &&
                         track.lastDecodeTime - time < 4 * timing.period;
  if (isTooLate && track.pending.size() < 2) track.pending.push(track.lastDecodeTime);
  track.pending.push(time);
  const int64_t earliest = track.pending.top();
  track.pending.pop();
  return earliest;
}

} // namespace orva::source
