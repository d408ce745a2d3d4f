#include "companions/engine/network/timeline.h"

#include <algorithm>
#include <cstdlib>

extern "C" {
#include <libavutil/mathematics.h>
}

namespace orva::network {
namespace {

constexpr int64_t MaxStepBack = TicksPerSecond / 2; // reordered frames that are fed with one time stay below it
constexpr int64_t MaxSkew = 10 * TicksPerSecond;    // beyond it, two times are not of the same clock
constexpr int64_t MaxAudioJitter = 25 * TicksPerMillisecond;
constexpr int64_t MaxHostTime = INT64_MAX / 4;

} // namespace

int64_t Timeline::Place(uint32_t track, int64_t hostTime, int64_t arrival, int64_t duration) {
  hostTime = std::clamp(hostTime, -MaxHostTime, MaxHostTime);
  Lane& lane = lanes[track];
  const Lane& last = lane.offset ? lane : newest;
  const int64_t expected =
      last.offset ? last.time + std::max(arrival - last.arrival, lane.offset ? duration : 0) : Origin;
  const int64_t earliest = lane.offset ? lane.time - MaxStepBack : expected - MaxSkew;
  const auto fits = [&](std::optional<int64_t> offset) {
    return offset && hostTime + *offset >= earliest && hostTime + *offset <= expected + MaxSkew;
  };
  if (!fits(lane.offset)) {
    // When all tracks jump together, the first chooses the new offset and the others follow it.
    if (!fits(newest.offset)) newest.offset = expected - hostTime;
    lane.offset = newest.offset;
  }
  newest.time = lane.time = hostTime + *lane.offset;
  newest.arrival = lane.arrival = arrival;
  return lane.time;
}

int64_t AudioClock::Smooth(int64_t time, uint32_t samples, uint32_t sampleRate) {
  const int64_t expected = anchor + av_rescale(samplesSinceAnchor, TicksPerSecond, sampleRate);
  if (samples && samplesSinceAnchor && std::abs(time - expected) <= MaxAudioJitter) {
    samplesSinceAnchor += samples;
    return expected;
  }
  samplesSinceAnchor = samples;
  return anchor = time;
}

} // namespace orva::network
