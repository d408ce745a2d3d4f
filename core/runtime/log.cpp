#include "core/runtime/log.h"

#include "core/api/thread_gate.h"
#include "core/runtime/host_access.h"
#include "platform/leavable_thread.h"
#include "platform/program.h"
#include "platform/thread.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <mutex>
#include <system_error>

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

// The exit takes the receiver away, but the host may have switched standard error off.
void PassOn(LogReceiver external, const HostAccess& access, const char* line) {
  if (external && access)
    access.Run([&] { external(line); });
  else if (debugLevel == 0)
    platform::WriteDebuggerOutput(line);
}

// The library's threads leave their lines to the thread `orva-log`. They hold locks while they write, and the receiver
// may need a thread that waits for one of these, or for the end of the writer's work: it draws into a window, or runs
// in an interpreter. So a writer waits until the receiver has had its line, but only for a moment.
class LogThread {
 public:
  // The result is false when there is no thread to be had.
  bool Deliver(const char* line) {
    constexpr std::chrono::milliseconds Moment{200};
    constexpr size_t MostWaiting = 2000; // the next ones are lost
    std::unique_lock guard(lock);
    if (!isServing && !Start()) return false;
    if (waiting.size() == MostWaiting) return true;
    waiting.emplace_back(line);
    changed.notify_all();
    const uint64_t number = ++taken;
    if (!isHeldUp) isHeldUp = !changed.wait_for(guard, Moment, [&] { return delivered >= number; });
    return true;
  }

 private:
  bool Start() try {
    const platform::LeavableThread thread("orva-log", [this] { Serve(); });
    return isServing = true;
  } catch (const std::system_error&) {
    return false;
  }

  // The thread ends soon, since a process that forks while it has threads of ours can't use the library.
  void Serve() {
    constexpr std::chrono::milliseconds Idle{500};
    std::unique_lock guard(lock);
    while (changed.wait_for(guard, Idle, [this] { return !waiting.empty(); })) {
      const std::string line = std::move(waiting.front());
      waiting.pop_front();
      guard.unlock();
      const LogReceiver external = receiver;
      PassOn(external, HostAccess(external, HostAccess::HoldsUp::Nothing), line.c_str());
      guard.lock();
      ++delivered;
      isHeldUp = false;
      changed.notify_all();
    }
    isServing = false;
  }

  std::mutex lock; // It guards the members below.
  std::condition_variable changed;
  std::deque<std::string> waiting;
  uint64_t taken = 0, delivered = 0; // lines
  bool isHeldUp = false;             // A writer has waited in vain for the line that is with the receiver.
  bool isServing = false;            // There is a thread.
};

// What the host does inside a callback is its own work, and so is the log of that.
bool IsOnThreadOfLibrary() {
  return platform::IsNamedThread() && !HostAccess::IsOnThisThread() && !platform::AreThreadsInOtherProcess();
}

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
    std::replace(text, text + std::strlen(text), ',', '.'); // The host's locale may have put it there.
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
  const HostVisit visit; // Many lines come before the export's own.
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
  const LogReceiver external = receiver;
  static auto& thread =
      *new LogThread; // It is never freed, because threads may write lines until the process has gone.
  if (external && !HostAccess::HasEnded() && IsOnThreadOfLibrary() && thread.Deliver(line.Finish())) return;
  const HostAccess access(external);
  const ThreadGate::Scope call(ReceiverCalls());
  PassOn(external, access, line.Finish());
}

} // namespace log_detail

std::atomic<bool> logsTimes = [] {
  const char* const wanted = std::getenv("ORVA_LOG");
  return wanted && !std::strcmp(wanted, "times");
}();

void SetLogReceiver(LogReceiver function) {
  HostAccess::Expect(function);
  receiver = function;
}
bool IsLogReceiverStuck() { return ReceiverCalls().IsAnotherStuck(); }
void SetDebugLevel(uint32_t level) { debugLevel = level; }

} // namespace orva
