/*
 * Gives each packet the time at which the samples counted since an anchor end, and moves the
 * anchor to the packet's own time when the two differ too much.
 */
#include "engine/network/audio_clock.h"

#include "engine/api/media_types.h"

#include <cstdlib>

extern "C" {
#include <libavutil/mathematics.h>
}

namespace orva::network {

int64_t AudioClock::Smooth(int64_t time, uint32_t samples, uint32_t sampleRate) {
  constexpr int64_t MaxAudioJitter = 20 * TicksPerMillisecond; // audio that far from its picture is in sync
  // Counting from the anchor, not from the last packet, keeps rounding errors from adding up.
  const int64_t expected = anchor + av_rescale(samplesSinceAnchor, TicksPerSecond, sampleRate);
  // A packet without samples, or one that follows it, starts a new anchor.
  if (samples && samplesSinceAnchor && std::abs(time - expected) <= MaxAudioJitter) {
    samplesSinceAnchor += samples;
    return expected;
  }
  samplesSinceAnchor = samples;
  return anchor = time;
}

} // namespace orva::network
