// How the companions write to the library's log without knowing core/: core/ hands them a receiver at load.
#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdio>

namespace orva {

using CompanionLogReceiver = void (*)(const char* message);
inline std::atomic<CompanionLogReceiver> companionLogReceiver = nullptr;

// One line in printf's formats, without a newline. Never a key, password or stream key: print "***".
[[gnu::format(printf, 1, 2)]] inline void CompanionLog(const char* format, ...) {
  const CompanionLogReceiver receiver = companionLogReceiver.load();
  if (!receiver) return;
  char message[2048];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(message, sizeof message, format, arguments);
  va_end(arguments);
  receiver(message);
}

} // namespace orva
