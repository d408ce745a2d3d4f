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

int64_t SteadyCount() { return std::chrono::steady_clock::now().time_since_epoch().count(); }
constexpr ClockSource machineClock = {SteadyCount, std::chrono::steady_clock::period::den, platform::LocalFileTime};

struct MediaClock {
  std::atomic<const ClockSource*> source = &machineClock;
  std::once_flag firstCall, firstWallTime;
  // From the counter to the wall clock. The first call that is made while the configuration value ST is set writes it,
  // and nobody later: recordings must not notice when the wall clock is set.
  uint64_t wallOffset = 0;
  std::atomic<int64_t> lastGood = 0;
};
MediaClock mediaClock;

void TakeStart() {
  const platform::LocalTime now = platform::ReadLocalTime();
  WriteLog("ORVA_QUERY_SYSTEM_TIME( %d, %d, %d, %d, %d, %d, %d )", now.year, now.month, now.day, now.hour, now.minute,
           now.second, now.millisecond);
}

int64_t ReadCounter(const ClockSource& source) {
  const int64_t count = source.count();
  if (!source.frequency) return count;
  // Whole seconds are converted apart from the rest, because a double would lose steps of 100 ns after some days.
  const int64_t frequency = source.frequency;
  const int64_t time = count / frequency * TicksPerSecond + count % frequency * TicksPerSecond / frequency;
  if (time >= 0) return mediaClock.lastGood = time;
  // A counter can't be negative. The second line says that the last good value is returned instead.
  for (const char* form :
       {"ORVA_QUERY_SYSTEM_TIME( ERROR!!, %f, %f, A )", "ORVA_QUERY_SYSTEM_TIME( ERROR!!, %f, %f, B )"})
    WriteLog(form, double(time), double(frequency));
  return mediaClock.lastGood;
}

} // namespace

uint64_t ORVA_QUERY_SYSTEM_TIME() {
  std::call_once(mediaClock.firstCall, TakeStart);
  const int64_t time = ReadCounter(*mediaClock.source.load());
  if (!configuration.usesWallClock) return uint64_t(time);
  std::call_once(mediaClock.firstWallTime,
                 [time] { mediaClock.wallOffset = mediaClock.source.load()->localFileTime() - uint64_t(time); });
  return mediaClock.wallOffset + uint64_t(time);
}

void SetClockSource(const ClockSource* source) { mediaClock.source = source ? source : &machineClock; }

} // namespace orva
