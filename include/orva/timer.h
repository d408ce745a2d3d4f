/* Media timers: callbacks at an exact rate. */
#ifndef ORVA_TIMER_H
#define ORVA_TIMER_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Both times in seconds since the start: the tick's place in the raster, and when it really came. */
typedef void (*ORVA_MEDIA_TIMER_CALLBACK)(void* timer, double time, double arrivalTime, void* user);

/* One tick every numerator / denominator seconds, on a thread of its own. Late ticks are made up, never dropped. */
ORVA_API uint32_t ORVA_CREATE_MEDIA_TIMER(int32_t numerator, int32_t denominator, void** timer);
ORVA_API uint32_t ORVA_DESTROY_MEDIA_TIMER(void* timer);
ORVA_API uint32_t ORVA_START_MEDIA_TIMER(void* timer);
ORVA_API uint32_t ORVA_STOP_MEDIA_TIMER(void* timer);
ORVA_API uint32_t ORVA_REGISTER_MEDIA_TIMER_CALLBACK(void* timer, ORVA_MEDIA_TIMER_CALLBACK callback, void* user);

#ifdef __cplusplus
}
#endif

#endif
