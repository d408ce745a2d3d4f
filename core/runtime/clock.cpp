#include "core/runtime/clock.h"

#include "core/runtime/configuration.h"
#include "core/runtime/log.h"
#include "engine/api/media_types.h"
#include "platform/program.h"

#include <atomic>
#include <chrono>
#include <mutex>

namespace orva {
namespace {

int64_t SteadyTicks() {
  using Ticks = std::chrono::duration<int64_t, std::ratio<1, TicksPerSecond>>;
  return std::chrono::duration_cast<Ticks>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

struct MediaClock {
  std::atomic<int64_t (*)()> source = SteadyTicks;
  std::once_flag firstCall, firstWallTime;
  // From the steady clock to the wall clock. The first call that is made while the configuration value ST is set writes
  // it, and nobody later: recordings must not notice when the wall clock is set.
  uint64_t wallOffset = 0;
};
MediaClock mediaClock;

void LogStart() {
  const platform::LocalTime now = platform::ReadLocalTime();
  WriteLog("ORVA_QUERY_SYSTEM_TIME( %d, %d, %d, %d, %d, %d, %d )", now.year, now.month, now.day, now.hour, now.minute,
           now.second, now.millisecond);
}

} // namespace

uint64_t ORVA_QUERY_SYSTEM_TIME() {
  std::call_once(mediaClock.firstCall, LogStart);
  const uint64_t time = uint64_t(mediaClock.source.load()());
  if (!configuration.usesWallClock) return time;
  std::call_once(mediaClock.firstWallTime, [time] { mediaClock.wallOffset = platform::LocalFileTime() - time; });
  return mediaClock.wallOffset + time;
}

void SetClockSource(int64_t (*source)()) { mediaClock.source = source ? source : SteadyTicks; }

} // namespace orva
