// A Worker is a thread that runs one function whenever it is woken. A wake-up during a run causes one more run.
#pragma once

#include "platform/leavable_thread.h"

#include <condition_variable>
#include <functional>
#include <mutex>

namespace orva {

class Worker {
 public:
  ~Worker() { Stop(); }

  void Start(const char* threadName, std::function<void()> work);
  bool HasStarted() const { return bool(thread); }
  void Wake();
  void Wait(); // until all work that was asked for is done
  // Waits until the work that was asked for is done. That may be a callback of the host, which may wait for the thread
  // that stops the feed. So a stop runs in the background, and its caller gives up waiting (see DeferredStops).
  void Stop();

 private:
  bool WaitForWork();

  platform::LeavableThread thread;
  std::mutex lock; // guards the flags
  std::condition_variable changed;
  bool hasWork = false, isWorking = false, isStopping = false;
};

} // namespace orva
