// Worker: a thread that does one piece of work whenever it is woken. Calls to wake it that come while it works make it
// work once more.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace orva {

class Worker {
 public:
  ~Worker() { Stop(); }

  void Start(const char* threadName, std::function<void()> work);
  void Wake();
  // Waits until the work that was asked for is done. Not from the worker's own thread.
  void Stop();

 private:
  bool WaitForWork();

  std::thread thread;
  std::mutex lock; // guards the two flags
  std::condition_variable changed;
  bool hasWork = false, isStopping = false;
};

} // namespace orva
