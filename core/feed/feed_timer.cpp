#include "core/feed/feed_timer.h"

#include "core/api/status.h"
#include "core/runtime/log.h"

namespace orva {

bool FeedTimer::Start(uint32_t numerator, uint32_t denominator, Tick newTick) {
  tick = std::move(newTick);
  period = double(TicksPerSecond) * numerator / denominator;
  timer.Create(numerator, denominator);
  timer.SetCallback(OnTick, this);
  return timer.Start() == status::Success;
}

void FeedTimer::Stop() {
  if (!tick) return;
  timer.Stop();
  timer.Destroy();
}

void FeedTimer::OnTick(void*, double time, double arrivalTime, void* self) {
  try {
    static_cast<FeedTimer*>(self)->tick(time, arrivalTime);
  } catch (const std::exception& error) { // short of memory: a tick is lost, but not the host's process
    WriteLog("FeedTimer( %s ) FAIL!!", error.what());
  }
}

void FeedTimer::NoteInput(const Stamp& stamp) {
  const std::lock_guard guard(lock);
  if (!origin) origin = stamp.time;
}

std::optional<Stamp> FeedTimer::StampTick() {
  const bool isPaused = stamper.IsPaused();
  const std::lock_guard guard(lock);
  if (isPaused) ++section;
  return isPaused ? std::nullopt : NextStamp();
}

std::optional<Stamp> FeedTimer::StampRest() {
  const std::lock_guard guard(lock);
  return NextStamp();
}

std::optional<Stamp> FeedTimer::NextStamp() {
  if (!origin) return std::nullopt;
  return Stamp{*origin, 0, section}.Later(int64_t(double(stampedTicks++) * period));
}

} // namespace orva
