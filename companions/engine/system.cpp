// What holds for the whole engine: its process-wide settings and where the messages of libav go.
#include "companions/engine/engine.h"
#include "companions/log.h"

extern "C" {
#include <libavutil/log.h>
}

#include <cstring>

namespace orva {
namespace {

// Errors only: libav's warnings come with every frame of a stream that it merely dislikes.
void OnLibavMessage(void* source, int level, const char* format, va_list arguments) {
  constexpr int levelBits = 0xFF; // above them stands a colour
  if ((level & levelBits) > AV_LOG_ERROR) return;
  char message[1024];
  std::vsnprintf(message, sizeof message, format, arguments);
  message[std::strcspn(message, "\r\n")] = 0;
  const AVClass* kind = source ? *static_cast<const AVClass**>(source) : nullptr;
  CompanionLog("[LIBAV: %s] %s", kind && kind->item_name ? kind->item_name(source) : "", message);
}

// libav may stay in the process after this library has left it, so the route is taken back at unload.
struct LibavMessageRoute {
  LibavMessageRoute() { av_log_set_callback(OnLibavMessage); }
  ~LibavMessageRoute() { av_log_set_callback(av_log_default_callback); }
} const route;

} // namespace

// These values choose among display and driver paths that this engine does not have.
int LUMSDK_SET_SYSTEM_CONFIGURATION(int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t) {
  return 1;
}

// The engine writes through the library's log, whose gate already follows the level.
int LUMSDK_SET_SYSTEM_DEBUG_LEVEL(uint32_t) { return 1; }

// No graphics card needs a path of its own here.
int LUMSDK_OTHER_IS_AMD_GRAPHIC_CARD() { return 0; }

} // namespace orva
