/*
 * Puts CAVTimer behind C functions: creation adds a shared timer to the handle table, and the
 * other calls find it again by the handle that the host got.
 */
#include "core/api/export.h"
#include "core/runtime/media_timer.h"
#include "include/orva/timer.h"

using namespace orva;

uint32_t ORVA_CREATE_MEDIA_TIMER(int32_t numerator, int32_t denominator, void** timer) {
  // With both values from 1 up, the cast to uint32_t keeps them as they are, and the period never
  // divides by zero. 1001 and 30000 give a tick every 0.033367 seconds.
  if (!AreSet(timer) || !IsInRange("numerator", numerator, 1, INT32_MAX) ||
      !IsInRange("denominator", denominator, 1, INT32_MAX))
    return status::InvalidArgument;
  return Export([&] {
    const auto created = std::make_shared<CAVTimer>();
    created->Create(uint32_t(numerator), uint32_t(denominator));
    *timer = Handles<CAVTimer>().Add(created);
    WriteLog("ORVA_CREATE_MEDIA_TIMER( %d, %d, %08X )", numerator, denominator, *timer);
  });
}

uint32_t ORVA_DESTROY_MEDIA_TIMER(void* timer) {
  return LoggedExport(__func__, Withdraw<CAVTimer>(timer), &CAVTimer::Destroy);
}

uint32_t ORVA_START_MEDIA_TIMER(void* timer) {
  return LoggedExport(__func__, Locate<CAVTimer>(timer), &CAVTimer::Start);
}

uint32_t ORVA_STOP_MEDIA_TIMER(void* timer) { return LoggedExport(__func__, Locate<CAVTimer>(timer), &CAVTimer::Stop); }

uint32_t ORVA_REGISTER_MEDIA_TIMER_CALLBACK(void* timer, ORVA_MEDIA_TIMER_CALLBACK callback, void* user) {
  const auto target = Locate<CAVTimer>(timer);
  target.Log(__func__, "%08X, %08X", callback, user);
  return Export(target, [&](CAVTimer& found) { found.SetCallback(callback, user); });
}
