// Gives the packets of a track their times on the steady clock.
//
// LipSync estimates them, and moves them when a report tells how audio and video belong together, or the way of the
// packets changes. The times made here follow the sender's clock instead, and approach the estimates. So they rise as
// that clock does. Audio approaches them slowly, and the picture keeps with it meanwhile.
#pragma once

#include <atomic>
#include <cstdint>

namespace orva::call {

// All times but the sender's are nanoseconds.
class MediaTimes {
 public:
  // `audioError` is common to the tracks of a session: how much later its audio is still to be.
  MediaTimes(bool isVideo, std::atomic<int64_t>& audioError) : isVideo(isVideo), audioError(audioError) {}
  // `rtpTime` counts at `clockRate`. Packets with the same get the same time.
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
