#include "core/feed/feed_timer.h"

#include "core/runtime/log.h"
#include "core/api/status.h"

namespace orva {

bool RecordTimer::Start(uint32_t numerator, uint32_t denominator, Tick newTick) {
  tick = std::move(newTick);
  period = double(Stamp::Second) * numerator / denominator;
  timer.Create(numerator, denominator);
  timer.SetCallback(OnTick, this);
  return timer.Start() == status::Success;
}

void RecordTimer::Stop() {
  if (tick) timer.Destroy();
}

void RecordTimer::OnTick(void*, double time, double arrivalTime, void* self) {
  try {
    static_cast<RecordTimer*>(self)->tick(time, arrivalTime);
  } catch (const std::exception& error) { // short of memory: a tick is lost, but not the host's process
    WriteLog("RecordTimer( %s ) FAIL!!", error.what());
  }
}

void RecordTimer::NoteInput(const Stamp& stamp) {
  const std::lock_guard guard(lock);
  if (!origin) origin = stamp.time;
}

std::optional<Stamp> RecordTimer::StampTick() {
  const bool isPaused = timeline.IsPaused();
  const std::lock_guard guard(lock);
  if (isPaused) ++stretch;
  if (isPaused || !origin) return std::nullopt;
  return Stamp{*origin, 0, stretch}.Later(int64_t(double(stampedTicks++) * period));
}

} // namespace orva
