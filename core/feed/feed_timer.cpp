/*
 * Turns the ticks of a media timer into evenly spaced output times, counted from the first input.
 * NoteInput sets that origin and tracks how far the input reaches. StampTick hands out times as
 * the clock allows, and StampRest gives out what is left after Stop.
 */
#include "core/feed/feed_timer.h"

#include "core/api/status.h"
#include "core/runtime/log.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace orva {

FeedTimer::FeedTimer(const Stamper& stamper, uint32_t numerator, uint32_t denominator, bool hasHostTimes)
    : stamper(stamper),
      numerator(numerator),
      denominator(denominator),
      period(double(TicksPerSecond) * numerator / std::max(denominator, 1u)),
      hasHostTimes(hasHostTimes) {}

bool FeedTimer::Start(Tick newTick) {
  tick = std::move(newTick);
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

void FeedTimer::NoteInput(const Stamp& stamp, int64_t duration) {
  const std::lock_guard guard(lock);
  if (!first) first = Stamp{stamp.time, hasHostTimes ? stamp.hostTime : 0};
  inputEnd = std::max(inputEnd, stamp.time + uint64_t(duration));
  first->section = stamp.section;
}

std::optional<Stamp> FeedTimer::StampTick(double time, double lateness, uint64_t oldest) {
  const std::optional<int64_t> behindClock = stamper.TimeBehindClock();
  const std::lock_guard guard(lock);
  if (!first || !behindClock) return std::nullopt;
  const double due = time * TicksPerSecond - double(*behindClock);
  if (!firstDue) firstDue = due + lateness * TicksPerSecond;
  const double expected = double(first->time) + double(stampedTicks + 1) * period + lateness * TicksPerSecond;
  // Input before `oldest` is gone, so moving the start back by one period lets this tick take one
  // time more and catch up.
  if (expected < double(oldest)) *firstDue -= period;
  // Example: 3 ticks have times, and after a pause this one is due 3.6 periods after the first.
  // That rounds to 4, so the calls for it give times 3 and 4, then nothing. At 2.4 periods it gets
  // none.
  if (std::llround((due - *firstDue) / period) < int64_t(stampedTicks)) return std::nullopt;
  return NextStamp();
}

std::optional<Stamp> FeedTimer::StampRest(uint64_t most) {
  const std::lock_guard guard(lock);
  const uint64_t ticks = first ? uint64_t(std::ceil(double(inputEnd - first->time) / period)) : 0;
  if (stampedTicks >= ticks) return std::nullopt;
  // With 10 ticks due, 4 stamped and `most` at 3, the count jumps to 7, and times 7, 8 and 9
  // remain.
  stampedTicks = std::max(stampedTicks, ticks - std::min(ticks, most));
  return NextStamp();
}

Stamp FeedTimer::NextStamp() { return first->Later(int64_t(double(stampedTicks++) * period)); }

} // namespace orva
