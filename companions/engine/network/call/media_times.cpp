#include "companions/engine/network/call/media_times.h"

#include "companions/engine/stream_times.h"

#include <algorithm>

namespace orva::call {
namespace {

constexpr int64_t Second = 1'000'000'000, Tick = Second / TicksPerSecond;
// A correction shortens or lengthens what is being played, and slows down as it comes to its end. Nobody minds that
// much of it in a picture, and until the first sender reports have come, that may be far from its sound.
constexpr int64_t SoundShare = 10, PictureShare = 4, ApproachShare = 32;

} // namespace

int64_t MediaTimes::TimeOf(uint32_t rtpTime, uint32_t clockRate, int64_t estimate, int64_t now) {
  if (hasBegun && rtpTime == lastRtpTime) return mediaTime + offset;
  if (isVideo && estimate != NoEstimate) estimate -= soundError;
  const int64_t step = int64_t(int32_t(rtpTime - lastRtpTime)) * Second / std::max(clockRate, 1u);
  const int64_t waited = now - lastNow;
  const bool isSameClock = hasBegun && GoesOn(step / Tick, waited / Tick);
  lastRtpTime = rtpTime;
  lastNow = now;
  if (!isSameClock) {
    hasBegun = true;
    mediaTime = latestMediaTime = 0;
    offset = std::max(estimate == NoEstimate ? now : estimate, latest + 1);
    if (!isVideo) soundError = 0;
    return latest = offset;
  }
  mediaTime += step;
  // What has been held up comes all at once, and tells nothing about the clock.
  const int64_t most = std::clamp<int64_t>(mediaTime - latestMediaTime, 0, std::max<int64_t>(waited, 0)) /
                       (isVideo ? PictureShare : SoundShare);
  latestMediaTime = std::max(latestMediaTime, mediaTime);
  if (estimate != NoEstimate) {
    offset += std::clamp((estimate - mediaTime - offset) / ApproachShare, -most, most);
    if (!isVideo) soundError = estimate - mediaTime - offset;
  }
  latest = std::max(latest, mediaTime + offset);
  return mediaTime + offset;
}

} // namespace orva::call
