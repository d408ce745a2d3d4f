/** @file
 * Media timers: callbacks at an exact rate, such as for feeding a recorder. Create one, register its callback,
 * start it. The ticks don't drift: late ones are made up, never dropped. */
#ifndef ORVA_TIMER_H
#define ORVA_TIMER_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/** A tick, on the timer's own thread. It may stop or destroy the timer.
 * @param timer The timer that ticks.
 * @param time The tick's place in the raster, in seconds since the start.
 * @param arrivalTime When it really came, in seconds since the start.
 * @param user As registered. */
typedef void (*ORVA_MEDIA_TIMER_CALLBACK)(void* timer, double time, double arrivalTime, void* user);

/** Creates a timer that is stopped.
 * @param numerator,denominator One tick every numerator / denominator seconds, both above 0: 1001 and 30000 give
 *   29.97 ticks a second.
 * @param[out] timer The new handle.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_CREATE_MEDIA_TIMER(int32_t numerator, int32_t denominator, void** timer);

/** Stops a timer as ORVA_STOP_MEDIA_TIMER() does, and ends its handle.
 * @param timer From ORVA_CREATE_MEDIA_TIMER().
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_DESTROY_MEDIA_TIMER(void* timer);

/** Starts the ticks, with their times from 0. A timer that runs starts again.
 * @param timer From ORVA_CREATE_MEDIA_TIMER().
 * @return #ORVA_STATUS_NO_MEMORY when its thread can't be started. */
ORVA_API uint32_t ORVA_START_MEDIA_TIMER(void* timer);

/** Stops the ticks, and waits for one that is under way on another thread, but no longer than two seconds: it may be
 * waiting for the caller. The timer can be started again.
 * @param timer From ORVA_CREATE_MEDIA_TIMER(); it may be stopped already.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_STOP_MEDIA_TIMER(void* timer);

/** Sets the function that gets the ticks, also while the timer runs.
 * @param timer From ORVA_CREATE_MEDIA_TIMER().
 * @param callback Null removes it.
 * @param user Handed to the callback.
 * @return 0, or #ORVA_STATUS_INVALID_ARGUMENT. */
ORVA_API uint32_t ORVA_REGISTER_MEDIA_TIMER_CALLBACK(void* timer, ORVA_MEDIA_TIMER_CALLBACK callback, void* user);

#ifdef __cplusplus
}
#endif

#endif
