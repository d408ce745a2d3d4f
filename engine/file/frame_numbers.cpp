/*
 * Translates between frame numbers and times, by an exact count once that is complete and by the
 * frame rate until then. The first call starts the counting thread, and the calls share one
 * deadline, so a long count delays them by a second in all. The thread and the object both own
 * Count, so either may end first.
 */
#include "engine/file/frame_numbers.h"

#include "companions/log.h"

#include <condition_variable>

namespace orva::source {

using namespace std::chrono_literals;

struct FrameNumbers::Count {
  // Atomic, as the counting thread polls it without the lock.
  std::atomic<bool> isClosed = false;
  std::mutex lock; // guards the rest
  std::condition_variable changed;
  platform::LeavableThread thread;
  std::chrono::steady_clock::time_point deadline;
  bool isComplete = false;
};

FrameNumbers::FrameNumbers(std::shared_ptr<SourceFile> file)
    : file(std::move(file)), count(std::make_shared<Count>()) {}

// The writer of a growing file has counted them.
bool FrameNumbers::AwaitCount() {
  constexpr auto LongestWait = 1s;
  if (file->IsGrowing()) return true;
  std::unique_lock guard(count->lock);
  if (!count->thread && !count->isClosed) {
    count->deadline = std::chrono::steady_clock::now() + LongestWait;
    // Captures both pointers by value and not `this`, which may be gone before the thread ends.
    count->thread = platform::LeavableThread("orva-index", [file = file, count = count] {
      bool isComplete = false;
      try {
        isComplete = file->CountFrames([&] { return count->isClosed.load(); });
      } catch (const std::exception& error) { // such as a lack of memory: calls then go by the frame rate
        CompanionLog("File source: the frames can't be counted: %s", error.what());
      }
      const std::lock_guard guard(count->lock);
      count->isComplete = isComplete;
      count->changed.notify_all();
    });
  }
  // Waiting releases the lock, which the thread needs to report. After the deadline this returns
  // at once with the current state.
  return count->changed.wait_until(guard, count->deadline, [&] { return count->isComplete; });
}

std::optional<int64_t> FrameNumbers::TimeOf(uint64_t number) {
  if (!file->Video()) return std::nullopt; // without reading all of it
  if (AwaitCount()) return file->FrameTime(number);
  // Frame 50 at 25 frames per second is taken to lie 2 seconds after the video's start.
  return file->VideoStart() + SecondsToTicks(double(number) / file->Description().video.frameRate);
}

uint64_t FrameNumbers::FrameAt(int64_t time) {
  if (AwaitCount()) return file->FrameAt(time);
  const int64_t played = std::max<int64_t>(time + file->TimeTolerance() - file->VideoStart(), 0);
  return uint64_t(TicksToSeconds(played) * file->Description().video.frameRate);
}

platform::LeavableThread FrameNumbers::Close() {
  // Set before the lock is taken: a call that gets the lock after this one starts no thread any
  // more.
  count->isClosed = true;
  const std::lock_guard guard(count->lock);
  return count->thread;
}

} // namespace orva::source
