// libav has one log for the whole process, and the host may use libav too. Messages about our own work go to the
// library's log; all others go on to libav's default log, at the level that the host has set.
//
// A log callback that the host has installed cannot be read back. So if libav was loaded before this library, its log
// is left alone, and a callback that the host installs later stays. In both cases the host gets our messages too.
#pragma once

#include <utility>

struct AVCodecContext;

namespace orva {

// Marks the libav calls of this thread as ours while it lives. The library's own threads need none.
class OwnLibavWork {
 public:
  OwnLibavWork() = default;
  ~OwnLibavWork() { isUnderWay = wasUnderWay; }
  OwnLibavWork(const OwnLibavWork&) = delete;
  OwnLibavWork& operator=(const OwnLibavWork&) = delete;

  static bool IsUnderWay() { return isUnderWay; }

 private:
  static inline thread_local bool isUnderWay = false;
  const bool wasUnderWay = std::exchange(isUnderWay, true);
};

// A host may have a libav of its own, and its linker may give our calls to that one, whose structures are others. Call
// this before the first use of a libav object; it throws std::runtime_error then.
void RequireOwnLibav();

// Call before opening a codec, which may log from threads of its own.
void MarkAsOwn(AVCodecContext& codec);

} // namespace orva
