/*
 * These are the C entry points through which a host drives a CAVTimer by an opaque pointer. Each
 * body runs inside Export and answers a null timer with InvalidArgument.
 */
#include "core/export.h"
#include "core/media_timer.h"

using namespace orva;

uint32_t ORVA_CREATE_MEDIA_TIMER(int32_t numerator, int32_t denominator, void** timer) {
  return Export([&]() -> uint32_t {
    // Both numbers go into a period in seconds: 1001 and 30000 give 1001 / 30000, about 29.97
    // ticks a second.
    if (!timer || !numerator || !denominator) return status::InvalidArgument;
    auto created = std::make_unique<CAVTimer>();
    created->Create(uint32_t(numerator), uint32_t(denominator));
    *timer = created.release(); // the host's until it destroys it
    WriteLog("ORVA_CREATE_MEDIA_TIMER( %d, %d, %08X )", numerator, denominator, *timer);
    return status::Success;
  });
}

uint32_t ORVA_DESTROY_MEDIA_TIMER(void* timer) {
  return Export([&]() -> uint32_t {
    if (!timer) return status::InvalidArgument;
    WriteLog("ORVA_DESTROY_MEDIA_TIMER( %08X )", timer);
    // The timer is deleted after Destroy has stopped its thread. From within a tick the thread is
    // detached instead, and ends by its shared stop flag without touching the timer again.
    const std::unique_ptr<CAVTimer> owned(static_cast<CAVTimer*>(timer));
    return owned->Destroy();
  });
}

uint32_t ORVA_START_MEDIA_TIMER(void* timer) {
  return Export([&]() -> uint32_t {
    if (!timer) return status::InvalidArgument;
    WriteLog("ORVA_START_MEDIA_TIMER( %08X )", timer);
    return static_cast<CAVTimer*>(timer)->Start();
  });
}

uint32_t ORVA_STOP_MEDIA_TIMER(void* timer) {
  return Export([&]() -> uint32_t {
    if (!timer) return status::InvalidArgument;
    WriteLog("ORVA_STOP_MEDIA_TIMER( %08X )", timer);
    return static_cast<CAVTimer*>(timer)->Stop();
  });
}

uint32_t ORVA_REGISTER_MEDIA_TIMER_CALLBACK(void* timer, ORVA_MEDIA_TIMER_CALLBACK callback, void* user) {
  return Export([&]() -> uint32_t {
    if (!timer) return status::InvalidArgument;
    WriteLog("ORVA_REGISTER_MEDIA_TIMER_CALLBACK( %08X, %08X, %08X )", timer, callback, user);
    // A tick that has already loaded the old pair still calls it.
    static_cast<CAVTimer*>(timer)->SetCallback(callback, user);
    return status::Success;
  });
}
