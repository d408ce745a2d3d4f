/*
 * Wake sets a flag under the lock, and the thread takes it in WaitForWork and runs the function
 * without the lock. Meanwhile isWorking tells Wait that a run is not over.
 */
#include "core/feed/worker.h"

#include "core/runtime/log.h"

#include <utility>

namespace orva {

void Worker::Start(const char* threadName, std::function<void()> work) {
  thread = platform::LeavableThread(threadName, [this, work = std::move(work)] {
    while (WaitForWork()) {
      try {
        work();
      } catch (const std::exception& error) { // short of memory: a sample is lost, but not the host's process
        WriteLog("Worker( %s ) FAIL!!", error.what());
      }
    }
  });
}

bool Worker::WaitForWork() {
  std::unique_lock guard(lock);
  isWorking = false;
  changed.notify_all();
  changed.wait(guard, [&] { return hasWork || isStopping; });
  isWorking = hasWork;
  // Work goes before a stop: with both flags set this returns true, and the loop ends only at the
  // next call.
  return std::exchange(hasWork, false);
}

void Worker::Wake() {
  {
    const std::lock_guard guard(lock);
    hasWork = true;
  }
  changed.notify_all();
}

void Worker::Wait() {
  std::unique_lock guard(lock);
  changed.wait(guard, [&] { return !hasWork && !isWorking; });
}

void Worker::Stop() {
  {
    const std::lock_guard guard(lock);
    isStopping = true;
  }
  changed.notify_all();
  thread.Join(platform::WithoutLimit);
}

} // namespace orva
