#include "companions/engine/network/srt/srt_log.h"

#include "companions/log.h"

#include <mutex>

#include <srt/srt.h>

namespace orva::network {

void RouteSrtLog() {
  static std::once_flag once;
  std::call_once(once, [] {
    srt_setlogflags(SRT_LOGF_DISABLE_TIME | SRT_LOGF_DISABLE_THREADNAME | SRT_LOGF_DISABLE_EOL);
    srt_setloghandler(nullptr, [](void*, int level, const char*, int, const char*, const char* message) {
      if (level <= LOG_ERR) CompanionLog("[SRT] %s", message);
    });
  });
}

} // namespace orva::network
