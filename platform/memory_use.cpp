/*
 * Trims the heap on a thread of its own; the flag lets calls that come while it sleeps share one
 * trim.
 */
#include "platform/memory_use.h"

#include "platform/leavable_thread.h"

#include <atomic>
#include <malloc.h>
#include <thread>

namespace orva::platform {

void ReturnFreeMemorySoon() {
  static std::atomic<bool> isDue = false;
  if (isDue.exchange(true)) return;
  try {
    LeavableThread("orva-memory", [] {
      std::this_thread::sleep_for(std::chrono::seconds(5));
      // Cleared before the trim, so what is freed during it can ask again.
      isDue = false;
      malloc_trim(0);
    });
  } catch (const std::exception&) {
    isDue = false;
  }
}

} // namespace orva::platform
