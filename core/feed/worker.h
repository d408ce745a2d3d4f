// A Worker is a thread that runs one function whenever it is woken. A wake-up during a run causes one more run.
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
  // Waits until the work that was asked for is done. The worker's own thread must not call it.
  void Stop();

 private:
  bool WaitForWork();

  std::thread thread;
  std::mutex lock; // guards the two flags
  std::condition_variable changed;
  bool hasWork = false, isStopping = false;
};

} // namespace orva
