#include "core/runtime/log.h"

#include "core/api/thread_gate.h"
#include "core/runtime/host_access.h"
#include "platform/program.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>

namespace orva {
namespace {

std::atomic<LogReceiver> receiver = nullptr;
std::atomic<uint32_t> debugLevel = 0;

// It is never freed, because threads may write lines until the process has gone.
ThreadGate& ReceiverCalls() {
  static auto& calls = *new ThreadGate;
  return calls;
}

constexpr size_t LineBytes = 2048;
constexpr char Prefix[] = "[OV] ";

// A Line is built on the writer's stack. What does not fit is cut off, but there is always space for the newline and
// the zero.
class Line {
 public:
  void Append(const char* text, size_t length) {
    length = std::min(length, LineBytes - 2 - used);
    std::memcpy(bytes + used, text, length);
    used += length;
  }
  const char* Finish() {
    bytes[used] = '\n';
    bytes[used + 1] = 0;
    return bytes;
  }

 private:
  char bytes[LineBytes];
  size_t used = 0;
};

struct Field {
  char flags[8];   // flags, width and precision as printf takes them
  char conversion; // one of d u X x f s C
  const char* end;
};

Field ReadField(const char* percent) {
  Field field = {};
  const char* at = percent + 1;
  size_t used = 0;
  for (; *at && std::strchr("-+ #0123456789.", *at); ++at)
    if (used + 1 < sizeof field.flags) field.flags[used++] = *at;
  while (*at && std::strchr("hlIwz", *at)) ++at; // Sizes are skipped, because the argument knows its own.
  field.conversion = *at;
  field.end = *at ? at + 1 : at;
  return field;
}

uint64_t InItsOwnWidth(const log_detail::Argument& argument) {
  return argument.bytes >= 8 ? argument.integer : argument.integer & ((uint64_t(1) << argument.bytes * 8) - 1);
}

void AppendField(Line& line, const Field& field, const log_detail::Argument& argument) {
  using Kind = log_detail::Argument::Kind;
  if (argument.kind == Kind::WideText) {
    const std::string text = argument.wideText ? platform::Utf8(argument.wideText) : "(null)";
    return line.Append(text.data(), text.size());
  }
  if (argument.kind == Kind::Text) {
    const char* text = argument.text ? argument.text : "(null)";
    return line.Append(text, std::strlen(text));
  }
  char format[16], text[400];
  int length;
  if (argument.kind == Kind::Real) {
    std::snprintf(format, sizeof format, "%%%sf", field.flags);
    length = std::snprintf(text, sizeof text, format, argument.real);
  } else if (field.conversion == 'C' || field.conversion == 'c') {
    length = std::snprintf(text, sizeof text, "%c", int(argument.integer & 0xFF));
  } else {
    const bool isSigned = field.conversion == 'd' || field.conversion == 'i';
    std::snprintf(format, sizeof format, "%%%sl%c", field.flags,
                  isSigned                  ? 'd'
                  : field.conversion == 'x' ? 'x'
                  : field.conversion == 'X' ? 'X'
                                            : 'u');
    // %d shows a word of four bytes as signed, whatever its type was.
    const int64_t value =
        argument.bytes == 4 && isSigned ? int32_t(argument.integer) : int64_t(InItsOwnWidth(argument));
    length = std::snprintf(text, sizeof text, format, long(value));
  }
  if (length > 0) line.Append(text, std::min(size_t(length), sizeof text - 1));
}

} // namespace

namespace log_detail {

bool IsListening() {
  return receiver.load(std::memory_order_relaxed) || debugLevel.load(std::memory_order_relaxed) == 0;
}

void Write(const char* format, const Argument* arguments, size_t count) {
  Line line;
  line.Append(Prefix, sizeof Prefix - 1);
  for (const char* at = format; *at;) {
    const char* percent = std::strchr(at, '%');
    line.Append(at, percent ? size_t(percent - at) : std::strlen(at));
    if (!percent) break;
    if (percent[1] == '%') {
      line.Append("%", 1);
      at = percent + 2;
      continue;
    }
    const Field field = ReadField(percent);
    if (count) AppendField(line, field, *arguments), ++arguments, --count;
    at = field.end;
  }
  const LogReceiver external = receiver.load();
  const HostAccess access(external);
  if (!external || !access) {
    // The exit has taken the receiver away, but the host may have switched standard error off.
    if (debugLevel == 0) platform::WriteDebuggerOutput(line.Finish());
    return;
  }
  const ThreadGate::Scope call(ReceiverCalls());
  external(line.Finish());
}

} // namespace log_detail

void SetLogReceiver(LogReceiver function) { receiver = function; }
bool IsLogReceiverStuck() { return ReceiverCalls().IsAnotherStuck(); }
void SetDebugLevel(uint32_t level) { debugLevel = level; }

} // namespace orva
