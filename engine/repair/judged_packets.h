// Decoders show some damaged frames without a complaint, but the syntax reveals them. Parsing takes as long as
// decoding, so it has a thread of its own, which reads some way ahead.
#pragma once

#include "engine/repair/checked_frame.h"
#include "engine/repair/frame_judge.h"
#include "engine/repair/salvage.h"
#include "platform/leavable_thread.h"

#include <condition_variable>
#include <deque>
#include <mutex>

namespace orva::repair {

class JudgedPackets {
 public:
  // Only the thread uses the source from now on.
  explicit JudgedPackets(std::unique_ptr<Salvage> source);
  ~JudgedPackets();

  std::optional<CheckedFrame> Next();
  const Salvage& Source() const { return *source; } // to be read at the end, when the thread has left it

 private:
  struct Judged {
    CheckedFrame frame;
    bool isSuspicious = false;
  };

  void Run();
  bool Read();

  const std::unique_ptr<Salvage> source;
  std::array<FrameJudge, containers::StreamsOfAKind> judges;

  std::mutex lock; // guards the rest
  std::condition_variable changed;
  std::deque<Judged> queue;
  size_t queuedBytes = 0;
  bool isClosed = false, hasEnded = false;
  std::exception_ptr error;
  platform::LeavableThread thread;
};

} // namespace orva::repair
