/*
 * Calls a callback at an exact rate from a thread of its own. A start resets the shared state, and
 * the thread's loop then works through it tick by tick until the halt flag wakes it. Rate and
 * callback are read without the lock, so they must be in place before the start; start time, count
 * and flag change only under it.
 */
#include "companions/timers/timers.h"
#include "engine/api/media_types.h"
#include "platform/leavable_thread.h"

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <new>
#include <system_error>

namespace orva {
namespace {

using Clock = std::chrono::steady_clock;
using Units = std::chrono::duration<int64_t, std::ratio<1, TicksPerSecond>>;

// A timer shares its state with the thread, which outlives a timer that is deleted from its own tick.
struct TimerState {
  uint32_t numerator = 1, denominator = 1;
  MediaTimerTick tick = nullptr;
  void* context = nullptr;

  std::mutex lock; // guards the members below
  std::condition_variable halted;
  bool isHalted = false;
  Clock::time_point start;
  uint64_t next = 0; // tick since the start

  // Each tick is placed from the start, so that roundings never add up.
  Units TimeOf(uint64_t number) const {
    // At a rate of 30000 / 1001, tick 1 falls at 333,666 and tick 3 at exactly 1,001,000, where
    // three rounded steps would give 1,000,998. The product can outgrow 64 bits, hence the 128.
    return Units(int64_t(static_cast<unsigned __int128>(number) * denominator * Units::period::den / numerator));
  }

  void Start() {
    const std::lock_guard guard(lock);
    start = Clock::now();
    next = 0;
    isHalted = false;
  }

  void Run() {
    std::unique_lock guard(lock);
    while (!halted.wait_until(guard, start + TimeOf(next), [&] { return isHalted; })) {
      // The count moves on before the callback runs, so that a Start() from inside the tick can
      // set it back to 0. Start() also takes the lock, so the callback runs without it.
      const Units time = TimeOf(next++), arrivalTime = std::chrono::duration_cast<Units>(Clock::now() - start);
      guard.unlock();
      if (tick) tick(time.count(), arrivalTime.count(), context);
      guard.lock();
    }
  }
};

} // namespace

struct MediaTimer {
  const std::shared_ptr<TimerState> state = std::make_shared<TimerState>();
  platform::LeavableThread thread;
};

MediaTimer* qvmediatimer_new() { return new (std::nothrow) MediaTimer; } // the caller's until qvmediatimer_delete

void qvmediatimer_set_rate(MediaTimer* timer, uint32_t numerator, uint32_t denominator) {
  timer->state->numerator = numerator;
  timer->state->denominator = denominator;
}

void qvmediatimer_set_callback(MediaTimer* timer, MediaTimerTick tick, void* context) {
  timer->state->tick = tick;
  timer->state->context = context;
}

bool qvmediatimer_init(MediaTimer* timer) try {
  timer->state->Start();
  if (timer->thread.IsCurrent()) return true;
  timer->thread = platform::LeavableThread("orva-timer", [state = timer->state] { state->Run(); });
  return true;
} catch (const std::system_error&) {
  return false;
}

void qvmediatimer_halt(MediaTimer* timer) {
  const std::lock_guard guard(timer->state->lock);
  timer->state->isHalted = true;
  timer->state->halted.notify_all();
}

bool qvmediatimer_is_own_thread(const MediaTimer* timer) { return timer->thread.IsCurrent(); }

void qvmediatimer_delete(MediaTimer* timer, std::chrono::milliseconds limit) {
  const std::unique_ptr<MediaTimer> owned(timer);
  // The loop ends only once it is halted, so this has to precede the join.
  qvmediatimer_halt(timer);
  timer->thread.Join(limit);
}

} // namespace orva
