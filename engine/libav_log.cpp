#include "engine/libav_log.h"

#include "companions/log.h"
#include "companions/redact.h"
#include "engine/libav.h"
#include "platform/loaded_library.h"
#include "platform/thread.h"

extern "C" {
#include <libavformat/avformat.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <chrono>
#include <cstring>
#include <mutex>
#include <stdexcept>
#include <tuple>

namespace orva {
namespace {

char ownMark; // only its address counts

// Returns null for any other source.
const AVCodecContext* AsOwnCodec(const void* source, const AVClass* kind) {
  const auto* codec = kind == avcodec_get_class() ? static_cast<const AVCodecContext*>(source) : nullptr;
  return codec && codec->opaque == &ownMark ? codec : nullptr;
}

// With a damaged stream, or an encoder whose bit rate is too low, every frame has the same message.
class RepeatedMessages {
 public:
  enum class Action { Log, LogAsLast, Drop };

  Action Count(const void* source, const char* format) {
    constexpr int MostInPeriod = 10;
    constexpr Clock::duration Period = std::chrono::minutes(1);
    const Clock::time_point now = Clock::now();
    const std::lock_guard guard(lock);
    Message* known = std::ranges::find_if(
        latest, [&](const Message& m) { return m.source == source && m.format == format && now - m.first < Period; });
    if (known == std::end(latest)) {
      known = std::ranges::min_element(latest, {}, &Message::first);
      *known = {source, format, now, 0};
    }
    const int count = ++known->count;
    return count < MostInPeriod ? Action::Log : count == MostInPeriod ? Action::LogAsLast : Action::Drop;
  }

 private:
  using Clock = std::chrono::steady_clock;
  struct Message {
    const void* source = nullptr;
    const char* format = nullptr; // libav's own text, so the address tells it
    Clock::time_point first = {};
    int count = 0;
  };
  std::mutex lock; // guards what follows
  Message latest[32];
} repeatedMessages;

void OnLibavMessage(void* source, int level, const char* format, va_list arguments) {
  const AVClass* kind = source ? *static_cast<const AVClass**>(source) : nullptr;
  const AVCodecContext* codec = AsOwnCodec(source, kind);
  if (!codec && !OwnLibavWork::IsUnderWay() && !platform::IsNamedThread())
    return av_log_default_callback(source, level, format, arguments);
  // Only errors are logged: libav's warnings come with every frame of a stream that it merely dislikes.
  constexpr int LevelBits = 0xFF; // above them stands a color
  const bool isError = (level & LevelBits) <= AV_LOG_ERROR + (codec ? codec->log_level_offset : 0);
  if (!isError) return;
  char message[1024];
  std::vsnprintf(message, sizeof message, format, arguments);
  message[std::strcspn(message, "\r\n")] = 0;
  const RepeatedMessages::Action action = repeatedMessages.Count(source, format);
  if (action == RepeatedMessages::Action::Drop) return;
  CompanionLog("[LIBAV: %s] %s%s", kind && kind->item_name ? kind->item_name(source) : "", RedactUrls(message).c_str(),
               action == RepeatedMessages::Action::LogAsLast ? " (again and again: now left out for a minute)" : "");
}

// Returns the text about the first library that is another one than the headers were for, or null.
const char* FindForeignLibav() {
  constexpr unsigned MinorShift = 8, MajorShift = 16; // a newer minor version only adds to an older one
  static char text[256];
  for (const auto& [name, found, expected] :
       {std::tuple("libavutil", avutil_version(), LIBAVUTIL_VERSION_INT),
        std::tuple("libavcodec", avcodec_version(), LIBAVCODEC_VERSION_INT),
        std::tuple("libavformat", avformat_version(), LIBAVFORMAT_VERSION_INT),
        std::tuple("libswscale", swscale_version(), LIBSWSCALE_VERSION_INT),
        std::tuple("libswresample", swresample_version(), LIBSWRESAMPLE_VERSION_INT)}) {
    const unsigned built = unsigned(expected);
    if (found >> MajorShift == built >> MajorShift && found >> MinorShift >= built >> MinorShift) continue;
    std::snprintf(text, sizeof text,
                  "the host's own %s %u.%u stands in for %u.%u: link it with -Wl,--exclude-libs,ALL, or load this "
                  "library with RTLD_DEEPBIND",
                  name, found >> MajorShift, found >> MinorShift & 0xFF, built >> MajorShift,
                  built >> MinorShift & 0xFF);
    return text;
  }
  return nullptr;
}

const char* ForeignLibav() {
  static const char* const text = FindForeignLibav();
  return text;
}

// The route is permanent, since the library is never taken out of the process.
struct Route {
  Route() {
    const bool mayHaveReceiver = platform::WasLoadedBefore(reinterpret_cast<const void*>(av_log_set_callback),
                                                           reinterpret_cast<const void*>(OnLibavMessage));
    if (!mayHaveReceiver && !ForeignLibav()) av_log_set_callback(OnLibavMessage);
  }
} const route;

} // namespace

void RequireOwnLibav() {
  if (const char* const text = ForeignLibav()) throw std::runtime_error(text);
}

void MarkAsOwn(AVCodecContext& codec) {
  codec.opaque = &ownMark;
  // The codec is one level quieter for the host's log callback, which has no use for our encoders' start and end
  // banners.
  codec.log_level_offset = AV_LOG_VERBOSE - AV_LOG_INFO;
}

} // namespace orva
