#include "engine/network/call/media_times.h"

#include "engine/stream_times.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace orva::call {
namespace {

constexpr int64_t Second = 1'000'000'000, Tick = Second / TicksPerSecond;
constexpr int64_t FarOff = Second / 2; // is corrected at once
// Smaller corrections shorten or lengthen what is being played, ever more slowly towards their end. In audio that is
// soon heard, so they are slow there. A frame that lasts a little longer disturbs less than lips that are out of sync.
// A shorter one must still come after the B-frames before it.
struct Approach {
  double shorter, longer,
      share; // the first two: at most, of the time since the last packet; the third: of the error that is left
};
constexpr Approach OfAudio = {0.1, 0.1, 1.0 / 32}, OfPicture = {0.25, 0.75, 1.0 / 8};

} // namespace

int64_t MediaTimes::TimeOf(uint32_t rtpTime, uint32_t clockRate, int64_t estimate, int64_t now) {
  if (hasBegun && rtpTime == lastRtpTime) return mediaTime + offset;
  if (isVideo) estimate -= audioError;
  const int64_t step =
      int64_t(int32_t(rtpTime - std::exchange(lastRtpTime, rtpTime))) * Second / std::max(clockRate, 1u);
  const int64_t waited = now - std::exchange(lastNow, now);
  mediaTime += step;
  const int64_t error = estimate - mediaTime - offset;
  const bool isSameClock = std::exchange(hasBegun, true) && GoesOn(step / Tick, waited / Tick);
  if (!isSameClock || (std::abs(error) > FarOff && estimate > latest)) {
    offset = std::max(estimate, latest + 1) - mediaTime;
    latestMediaTime = mediaTime;
  } else {
    const Approach& approach = isVideo ? OfPicture : OfAudio;
    const auto played = double(std::max<int64_t>(mediaTime - latestMediaTime, 0));
    offset += int64_t(std::clamp(approach.share * double(error), -approach.shorter * played, approach.longer * played));
    latestMediaTime = std::max(latestMediaTime, mediaTime);
  }
  if (!isVideo) audioError = estimate - mediaTime - offset;
  latest = std::max(latest, mediaTime + offset);
  return mediaTime + offset;
}

} // namespace orva::call
