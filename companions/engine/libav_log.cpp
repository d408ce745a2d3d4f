#include "companions/engine/libav_log.h"

#include "companions/engine/libav.h"
#include "companions/log.h"
#include "companions/redact.h"
#include "platform/loaded_library.h"
#include "platform/thread.h"

#include <cstring>

namespace orva {
namespace {

char ownMark; // only its address counts

// Returns null for any other source.
const AVCodecContext* AsOwnCodec(const void* source, const AVClass* kind) {
  const auto* codec = kind == avcodec_get_class() ? static_cast<const AVCodecContext*>(source) : nullptr;
  return codec && codec->opaque == &ownMark ? codec : nullptr;
}

void OnLibavMessage(void* source, int level, const char* format, va_list arguments) {
  const AVClass* kind = source ? *static_cast<const AVClass**>(source) : nullptr;
  const AVCodecContext* codec = AsOwnCodec(source, kind);
  if (!codec && !OwnLibavWork::IsUnderWay() && !platform::IsNamedThread())
    return av_log_default_callback(source, level, format, arguments);
  // Only errors are logged: libav's warnings come with every frame of a stream that it merely dislikes.
  constexpr int LevelBits = 0xFF; // above them stands a color
  const bool isError = (level & LevelBits) <= AV_LOG_ERROR + (codec ? codec->log_level_offset : 0);
  if (!isError && !LibavMessageTap::TakesAll()) return;
  char message[1024];
  std::vsnprintf(message, sizeof message, format, arguments);
  message[std::strcspn(message, "\r\n")] = 0;
  LibavMessageTap::Show(message);
  if (!isError) return;
  CompanionLog("[LIBAV: %s] %s", kind && kind->item_name ? kind->item_name(source) : "", RedactUrls(message).c_str());
}

// The route is permanent, since the library is never taken out of the process.
struct Route {
  Route() {
    const bool mayHaveReceiver = platform::WasLoadedBefore(reinterpret_cast<const void*>(av_log_set_callback),
                                                           reinterpret_cast<const void*>(OnLibavMessage));
    if (!mayHaveReceiver) av_log_set_callback(OnLibavMessage);
  }
} const route;

} // namespace

void MarkAsOwn(AVCodecContext& codec) {
  codec.opaque = &ownMark;
  // The codec is one level quieter for the host's log callback, which has no use for our encoders' start and end
  // banners.
  codec.log_level_offset = AV_LOG_VERBOSE - AV_LOG_INFO;
}

} // namespace orva
