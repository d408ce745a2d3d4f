// The log has one line for each call. The lines go to the host's receiver, or to the debugger output.
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <string>
#include <type_traits>

namespace orva {

using LogReceiver = void (*)(const char* line);

namespace log_detail {

// An Argument of a log line knows its type, so that a format can never read the wrong bytes.
struct Argument {
  enum class Kind { Integer, Real, Text, WideText } kind;
  union {
    uint64_t integer;
    double real;
    const char* text;
    const char16_t* wideText;
  };
  uint32_t bytes = 8; // size of an integer, since %08X shows a negative one in its own width

  template <class T>
  requires std::integral<T> || std::is_enum_v<T> Argument(T value)
      : kind(Kind::Integer), integer(uint64_t(int64_t(value))), bytes(sizeof(T)) {}
  Argument(double value) : kind(Kind::Real), real(value) {}
  Argument(const char* value) : kind(Kind::Text), text(value) {}
  Argument(const std::string& value) : kind(Kind::Text), text(value.c_str()) {}
  Argument(const char16_t* value) : kind(Kind::WideText), wideText(value) {}
  Argument(const void* value) : kind(Kind::Integer), integer(uintptr_t(value)) {}
  template <class R, class... A>
  Argument(R (*value)(A...)) : kind(Kind::Integer), integer(uintptr_t(value)) {}
};

void Write(const char* format, const Argument* arguments, size_t count);
bool IsListening();

} // namespace log_detail

// The formats are %d %u %lld %X %08X %f %2.3f %s %ws (UTF-16) %C. %08X prints an address whole. Never hand a key,
// password or stream key to the log: print "***".
template <class... Arguments>
void WriteLog(const char* format, const Arguments&... arguments) {
  if (!log_detail::IsListening()) return;
  const log_detail::Argument list[] = {arguments..., 0};
  log_detail::Write(format, list, sizeof...(arguments));
}

// The log is to have the times of all that hosts feed, too. ORVA_LOG=times asks for that.
extern std::atomic<bool> logsTimes;

void SetLogReceiver(LogReceiver receiver);
void SetDebugLevel(uint32_t level);

} // namespace orva
