#include "engine/network/source/timeline.h"

#include "engine/stream_times.h"

#include <algorithm>

namespace orva::source {
namespace {

// Streams that share a clock are not further apart than this. At the start, a server may send a whole GOP of old video
// after live audio.
constexpr int64_t MostSkew = 3 * TicksPerSecond, MostFirstSkew = 12 * TicksPerSecond;
constexpr int64_t LeastDrift = 1000;  // clocks drift apart by less than one part in this many
constexpr int64_t LeastAudioStep = 1; // packets of audio may be shorter than a frame's least step

} // namespace

void Timeline::Place(SourcePacket& packet, int64_t now, const Timing& timing) {
  Track& track = tracks[packet.Stream()];
  const int64_t sent = timing.hasDts ? packet.Dts() : packet.Pts();
  const bool isFirst = track.lastTime == NoTime;
  const int64_t waited = now - track.lastArrival;
  const int64_t newest = track.newest + waited - waited / LeastDrift;
  const bool hasJumped = !isFirst && !GoesOn(sent + track.offset - track.lastTime, newest - track.lastTime);
  const bool beginsAnew = isFirst || (hasJumped && !timing.isOneLine);
  if (beginsAnew) {
    track.offset = FindOffset(track, sent, now, timing);
    track.decodeTimes = {};
  }
  const int64_t time = sent + track.offset;
  track.lastTime = time;
  track.newest = beginsAnew ? time : std::max(time, newest);
  track.lastArrival = latestArrival = now;
  latestTime = time;

  const int64_t shownLater = std::clamp<int64_t>(packet.Pts() - sent, 0, MostStepAhead);
  const bool hasDts = timing.hasDts || !timing.period;
  int64_t dts = hasDts ? time : track.decodeTimes.Next(time, timing.reorderDepth, timing.period);
  const int64_t leastStep = timing.period ? LeastFrameStep : LeastAudioStep;
  if (track.lastDts != NoTime) dts = std::max(dts, track.lastDts + leastStep);
  if (track.lastDts != NoTime) track.lastStep = dts - track.lastDts;
  packet.libav->dts = track.lastDts = dts;
  packet.libav->pts = std::max(time + shownLater, dts);
  end = std::max(end, packet.libav->pts);
}

int64_t Timeline::FindOffset(const Track& track, int64_t time, int64_t now, const Timing& timing) const {
  constexpr int64_t Gap = TicksPerSecond / 10; // leaves room for frames that are decoded but not shown yet
  if (latestTime == NoTime) return std::max(now, end + Gap) - time;
  const int64_t expected = latestTime + now - latestArrival;
  const int64_t skew = track.lastTime == NoTime || timing.hasLongRuns ? MostFirstSkew : MostSkew;
  // Another stream of the same clock may have made this jump already.
  for (const auto& [index, other] : tracks) {
    const int64_t offset = AcrossWraps(other.offset, expected - time);
    if (&other != &track && other.lastTime != NoTime &&
        (timing.isOneLine || std::abs(time + offset - expected) < skew) &&
        (track.lastTime == NoTime || offset != track.offset))
      return offset;
  }
  // The next song of an Ogg radio follows at once, though its first page comes only when that is full.
  constexpr int64_t LongestPage = 2 * TicksPerSecond;
  if (timing.isRadio && tracks.size() == 1 && now - latestArrival < LongestPage)
    return track.lastTime + track.lastStep - time;
  return (track.lastTime == NoTime ? expected : std::max(expected, track.lastTime) + Gap) - time;
}

} // namespace orva::source
