/*
 * Sets up libsrt once per process and sends its errors to the companion's log. PrepareSrt gives
 * its own use of the library back at once, while PrepareSrtCalls adds one that lasts until the
 * exit.
 */
#include "companions/engine/network/srt/srt_log.h"

#include "companions/log.h"
#include "platform/exit_order.h"

#include <atomic>
#include <cstdlib>
#include <mutex>

#include <srt/srt.h>

namespace orva::network {
namespace {

std::atomic<bool> isKept = false;

} // namespace

void PrepareSrt() {
  static std::once_flag once;
  std::call_once(once, [] {
    srt_startup(); // This makes the data that libsrt frees at the exit.
    (void)std::atexit([] {
      // Exit handlers run in reverse order, so this one comes before libsrt frees the data made
      // above.
      if (isKept) srt_cleanup();
    });
    platform::EndChildBeforeUsedLibraries();
    platform::ExitBeforeUsedLibraries();
    srt_cleanup();
    srt_setlogflags(SRT_LOGF_DISABLE_TIME | SRT_LOGF_DISABLE_THREADNAME | SRT_LOGF_DISABLE_EOL);
    srt_setloghandler(nullptr, [](void*, int level, const char*, int, const char*, const char* message) {
      if (level <= LOG_ERR) CompanionLog("[SRT] %s", message);
    });
  });
}

void PrepareSrtCalls() {
  PrepareSrt();
  static std::once_flag once;
  std::call_once(once, [] {
    srt_startup();
    isKept = true;
  });
}

} // namespace orva::network
