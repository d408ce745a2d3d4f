// A Timeline puts the tracks of a session on one timeline that starts near 0 and only moves forward. Hosts stamp
// packets with any clock, not always the same for video and audio, and may start it again at any time.
#pragma once

#include "companions/engine/network/stream.h"

namespace orva::network {

class Timeline {
 public:
  // This is the first packet's time. Other tracks may begin earlier, and no protocol has negative times.
  static constexpr int64_t Origin = TicksPerSecond;

  explicit Timeline(size_t tracks) : lanes(tracks) {}

  // `arrival` is a monotonic clock, `duration` roughly that of a packet. The result can step back a little.
  int64_t Place(uint32_t track, int64_t hostTime, int64_t arrival, int64_t duration);

 private:
  struct Lane {
    std::optional<int64_t> offset; // from the host's time to ours
    int64_t time = 0, arrival = 0; // of its last packet
    // By how much its times are ahead of the clock, on average, and since when that has held.
    int64_t lead = 0, since = 0;

    bool IsLive() const;
    void Follow(int64_t newTime, int64_t newArrival);
  };

  std::vector<Lane> lanes;
  Lane newest; // the session's: the offset that was chosen last, and the last packet of any track
};

// Players of audio want each packet to begin where the last one ended. This removes the jitter of the host's clock, and
// follows it when the two have drifted apart.
class AudioClock {
 public:
  int64_t Smooth(int64_t time, uint32_t samples, uint32_t sampleRate);

 private:
  int64_t anchor = 0, samplesSinceAnchor = 0;
};

} // namespace orva::network
