// libav has one log for the whole process, and the host may use libav too. What libav says about our own work goes to
// the library's log; all else goes on to libav's standard log, at the level that the host has set.
//
// A receiver that the host has given to libav can't be read back. So where libav was in the process before this
// library, its log is left alone; and a receiver that the host sets later stays. Both then get our messages too.
#pragma once

#include <utility>

struct AVCodecContext;

namespace orva {

// While one lives, libav works for us on this thread. The library's own threads need none.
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

// Before a codec is opened: it may speak from threads of its own.
void MarkAsOwn(AVCodecContext& codec);

} // namespace orva
