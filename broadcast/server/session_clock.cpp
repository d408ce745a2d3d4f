#include "broadcast/server/session_clock.h"

#include "core/runtime/log.h"
#include "include/orva/broadcast_server.h"

#include <cmath>

namespace orva::broadcast {
namespace {

bool MeansNow(double hostTime) { return SecondsToTicks(hostTime) <= 0; }

} // namespace

SessionClock::SessionClock(const FeedSettings& settings)
    : flags(settings.flags), frameRate(settings.video.format.frameRate), timeline(settings) {
  timeline.Arm();
}

std::optional<Stamp> SessionClock::StampVideo(double hostTime, bool canBegin) {
  const std::lock_guard guard(lock);
  Stamp stamp = *timeline.StampVideo(hostTime, canBegin);
  if (flags.HasAny(ORVA_BROADCAST_FLAG_VIDEO_USE_IDEAL_TIMESTAMP) && MeansNow(hostTime) && frameRate > 0)
    MakeIdeal(video, Medium::Video, 1 / frameRate, &stamp);
  return stamp;
}

std::optional<Stamp> SessionClock::StampAudio(uint32_t track, double hostTime, int64_t duration) {
  const std::lock_guard guard(lock);
  Stamp stamp = *timeline.StampAudio(track, hostTime, duration);
  if (flags.HasAny(ORVA_BROADCAST_FLAG_AUDIO_USE_IDEAL_TIMESTAMP) && MeansNow(hostTime))
    MakeIdeal(tracks[track], Medium::Audio, TicksToSeconds(duration), &stamp);
  return stamp;
}

// This removes the feeder's jitter: input of `seconds` each gets the times 0, seconds, 2 * seconds ... as long as it
// arrives within two of its own lengths of them. Otherwise it gets its arrival time, and the count goes on from there.
void SessionClock::MakeIdeal(Stream& stream, Medium medium, double seconds, Stamp* stamp) {
  if (!stream.origin) stream.origin = stamp->hostTime;
  const double elapsed = stamp->hostTime - *stream.origin;
  double time = stream.idealTime;
  if (std::abs(elapsed - time) > 2 * seconds) {
    const bool isVideo = medium == Medium::Video;
    WriteLog("ORVA_BROADCAST_FLAG_%s_USE_IDEAL_TIMESTAMP( %f -> %f, %f )", isVideo ? "VIDEO" : "AUDIO", time, elapsed,
             time - elapsed);
    time = elapsed;
    stream.idealTime = isVideo ? std::round(elapsed / seconds) * seconds : elapsed;
  }
  stream.idealTime += seconds;
  stamp->time += uint64_t(SecondsToTicks(time - elapsed));
  stamp->hostTime = time;
}

} // namespace orva::broadcast
