// A media timer ticks at an exact rate, on a thread of its own. Late ticks are made up, never dropped.
#pragma once

#include <chrono>
#include <cstdint>

namespace orva {

struct MediaTimer;
// Both times are in 100 ns units since the start: the tick's place in the time grid, and when it really came.
using MediaTimerTick = void (*)(int64_t time, int64_t arrivalTime, void* context);

MediaTimer* qvmediatimer_new(); // null: no memory
// Rate and callback are set before the start. The timer ticks numerator / denominator times a second; neither is 0.
void qvmediatimer_set_rate(MediaTimer* timer, uint32_t numerator, uint32_t denominator);
void qvmediatimer_set_callback(MediaTimer* timer, MediaTimerTick tick, void* context);
// The first tick comes at once, or behind the one that calls this to start over. Returns false without a thread.
bool qvmediatimer_init(MediaTimer* timer);
void qvmediatimer_halt(MediaTimer* timer); // no further tick begins; doesn't wait
bool qvmediatimer_is_own_thread(const MediaTimer* timer);
// Waits for a tick in flight, unless it is called from that. One that takes longer than `limit` is left behind; after
// the tick nothing is touched but the timer's own state.
void qvmediatimer_delete(MediaTimer* timer, std::chrono::milliseconds limit);

} // namespace orva
