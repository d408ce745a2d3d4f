#include "companions/engine/network/timeline.h"

#include <algorithm>
#include <cstdlib>

extern "C" {
#include <libavutil/mathematics.h>
}

namespace orva::network {
namespace {

constexpr int64_t MaxStep = TicksPerSecond / 2;  // reordered frames that are fed with one time stay below it
constexpr int64_t MaxSkew = 10 * TicksPerSecond; // beyond it, two times are not of the same clock
constexpr int64_t MaxAudioJitter = 25 * TicksPerMillisecond;
constexpr int64_t MaxHostTime = INT64_MAX / 4;

} // namespace

// A host may also feed faster than in real time, such as a file.
bool Timeline::Lane::IsLive() const {
  constexpr int64_t LongEnough = 2 * TicksPerSecond;
  return offset && arrival - since >= LongEnough;
}

void Timeline::Lane::Follow(int64_t newTime, int64_t newArrival) {
  constexpr int64_t Samples = 64;
  time = newTime, arrival = newArrival;
  if (!since || std::abs(time - arrival - lead) >= MaxStep) since = arrival, lead = time - arrival;
  lead += (time - arrival - lead) / Samples;
}

int64_t Timeline::Place(uint32_t track, int64_t hostTime, int64_t arrival, int64_t duration) {
  hostTime = std::clamp(hostTime, -MaxHostTime, MaxHostTime);
  Lane& lane = lanes[track];
  const Lane& last = lane.offset ? lane : newest;
  int64_t expected = last.offset ? last.time + std::max(arrival - last.arrival, lane.offset ? duration : 0) : Origin;
  const int64_t earliest = lane.offset ? lane.time - MaxStep : expected - MaxSkew;
  // The times of a live stream can't run ahead of the clock. Viewers would keep such a jump as a delay, also when the
  // host's clock has been put right.
  const int64_t latest = expected + (lane.IsLive() ? MaxStep : MaxSkew);
  const auto fits = [&](std::optional<int64_t> offset) {
    return offset && hostTime + *offset >= earliest && hostTime + *offset <= latest;
  };
  if (!fits(lane.offset)) {
    // When all tracks jump together, the first chooses the new offset and the others follow it. That of a live stream
    // comes from the clock, so that nothing adds up over many jumps.
    if (lane.IsLive()) expected = std::max(arrival + lane.lead, lane.time + duration / 2);
    if (!fits(newest.offset)) newest.offset = expected - hostTime;
    lane.offset = newest.offset;
  }
  lane.Follow(hostTime + *lane.offset, arrival);
  newest.time = lane.time;
  newest.arrival = arrival;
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
