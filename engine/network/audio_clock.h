// Players of audio want each packet to begin where the last one ended. An AudioClock removes the jitter of the host's
// clock, and follows it when the two have drifted apart.
#pragma once

#include <cstdint>

namespace orva::network {

class AudioClock {
 public:
  int64_t Smooth(int64_t time, uint32_t samples, uint32_t sampleRate);

 private:
  int64_t anchor = 0, samplesSinceAnchor = 0;
};

} // namespace orva::network
