// Gives the packets of a track their times on the steady clock.
//
// LipSync estimates these times. The estimates jump when a sender report synchronizes audio and video, or when the
// network delay changes. The times made here follow the sender's clock, and approach the estimates gradually. Audio
// does so slowly, and the video stays in sync with it meanwhile.
#pragma once

#include <atomic>
#include <cstdint>

namespace orva::call {

// All times but the sender's are nanoseconds.
class MediaTimes {
 public:
  // `audioError` is shared by the tracks of a session: by how much its audio still has to be delayed.
  MediaTimes(bool isVideo, std::atomic<int64_t>& audioError) : isVideo(isVideo), audioError(audioError) {}
  // `rtpTime` counts at `clockRate`. Packets with the same `rtpTime` get the same time.
  int64_t TimeOf(uint32_t rtpTime, uint32_t clockRate, int64_t estimate, int64_t now);

 private:
  const bool isVideo;
  std::atomic<int64_t>& audioError;
  bool hasBegun = false;
  uint32_t lastRtpTime = 0;
  int64_t mediaTime = 0, latestMediaTime = 0; // of the sender's clock
  int64_t offset = 0;                         // from there to the steady clock
  int64_t lastNow = 0, latest = 0;
};

} // namespace orva::call
