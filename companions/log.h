// The companions write to the library's log without knowing core/, which hands them a receiver when the library is
// loaded.
#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdio>

namespace orva {

using CompanionLogReceiver = void (*)(const char* message);
inline std::atomic<CompanionLogReceiver> companionLogReceiver = nullptr;

// Logs one line; the format has no newline at its end. A key, password or stream key must never be in it: print "***".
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
