// FrameNumbers finds the frames of a player's file by their number. Only some containers tell it: in the others every
// frame has to be counted, and for a long film on a network share that takes minutes. So a thread does it. Calls wait
// a moment for the count, and then go by the frame rate until it is complete. Any thread may use it.
#pragma once

#include "engine/file/source_file.h"
#include "platform/leavable_thread.h"

namespace orva::source {

class FrameNumbers {
 public:
  explicit FrameNumbers(std::shared_ptr<SourceFile> file);

  std::optional<int64_t> TimeOf(uint64_t number); // beyond the last frame, its time; none without video
  uint64_t FrameAt(int64_t time);
  platform::LeavableThread Close(); // returns the thread, which is ending

 private:
  struct Count;      // shared with the thread, which may be left behind
  bool AwaitCount(); // returns false where the frames can't be counted, or not soon

  const std::shared_ptr<SourceFile> file;
  const std::shared_ptr<Count> count;
};

} // namespace orva::source
