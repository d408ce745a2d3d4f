#include "core/runtime/media_timer.h"

#include "core/api/failure.h"
#include "core/api/status.h"
#include "core/runtime/host_access.h"
#include "core/runtime/log.h"
#include "engine/api/media_types.h"

namespace orva {

void CAVTimer::Create(uint32_t newNumerator, uint32_t newDenominator) {
  std::unique_lock guard(lock);
  numerator = newNumerator;
  denominator = newDenominator;
  const double period = Period();
  guard.unlock();
  WriteLog("CAVTimer::Create( %2.6f )", period);
}

void CAVTimer::SetCallback(Tick newTick, void* newContext) {
  if (ticks == Ticks::OfHost) HostAccess::Expect(newTick);
  const std::lock_guard guard(lock);
  tick = newTick;
  context = newContext;
}

// The companion is kept, so that a later stop or destroy on another thread still waits for this tick.
template <class Action>
bool CAVTimer::ActInOwnTick(Action act) {
  const std::lock_guard guard(lock);
  if (!companion || !qvmediatimer_is_own_thread(companion.get())) return false;
  act(companion.get());
  return true;
}

Status CAVTimer::Start() {
  if (ActInOwnTick(qvmediatimer_init)) return status::Success;
  EndTicks();
  Companion started(qvmediatimer_new(), {ticks == Ticks::OfHost ? platform::Patience : platform::WithoutLimit});
  std::unique_lock guard(lock);
  if (!started || !numerator || !denominator)
    return Fail(status::NoMemory, "a timer of %d / %d could not be created", numerator, denominator);
  qvmediatimer_set_rate(started.get(), denominator, numerator);
  qvmediatimer_set_callback(started.get(), on_process_media_timer, this);
  if (!qvmediatimer_init(started.get()))
    return Fail(status::NoMemory, "a timer of %d / %d could not be started", numerator, denominator);
  companion.swap(started); // If another thread has started a timer meanwhile, that one ends after the unlock.
  const double period = Period();
  guard.unlock();
  WriteLog("CAVTimer::Start( %2.6f )", period);
  return status::Success;
}

void CAVTimer::Stop() {
  WriteLog("CAVTimer::Stop()");
  if (!ActInOwnTick(qvmediatimer_halt)) EndTicks();
}

void CAVTimer::Destroy() {
  WriteLog("CAVTimer::Destroy()");
  Stop();
  const std::lock_guard guard(lock);
  numerator = denominator = 0;
  tick = nullptr;
  context = nullptr;
}

void CAVTimer::on_process_media_timer(int64_t time, int64_t arrivalTime, void* timer) {
  CAVTimer& self = *static_cast<CAVTimer*>(timer);
  std::unique_lock guard(self.lock);
  const Tick tick = self.tick;
  void* const context = self.context;
  guard.unlock();
  if (!tick) return;
  const auto call = [&, handle = self.Handle()] {
    tick(handle, TicksToSeconds(time), TicksToSeconds(arrivalTime), context);
  };
  if (self.ticks == Ticks::OfLibrary) return call();
  if (const HostAccess access(tick); access) access.Run(call); // The timer may be gone when this returns.
}

CAVTimer::Companion CAVTimer::TakeCompanion() {
  const std::lock_guard guard(lock);
  return std::move(companion);
}

// The tick that is waited for may start the timer again, hence the loop.
void CAVTimer::EndTicks() {
  while (TakeCompanion()) continue;
}

} // namespace orva
