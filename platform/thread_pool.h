// A thread pool is for long jobs that keep following one another, such as the segments of a recording.
//
// The C library gives each new thread one of its malloc arenas, in turn once there are more threads than arenas, and an
// arena keeps most of what is freed in it. With a new thread for each job, resident memory grows until every arena, of
// eight for each core, has held the largest job. A thread that is used again finds the memory of its last job.
#pragma once

#include <condition_variable>
#include <functional>
#include <future>
#include <mutex>
#include <vector>

namespace orva::platform {

// No more threads wait for a job than are running one, so an idle pool has none. They end by themselves, and the pool
// must never be destroyed. Any thread may use it.
class ThreadPool {
 public:
  explicit ThreadPool(const char* threadName) : threadName(threadName) {}

  // Starts the job at once. The future is ready when it has returned and is destroyed. Throws std::system_error when
  // there is no thread to be had.
  std::future<void> Run(std::function<void()> job);

 private:
  struct Worker {
    std::function<void()> job;
    std::promise<void> done;
    std::condition_variable wake;
    bool isIdle = false; // woken without a job, it ends
  };

  void Serve(Worker& worker);
  void WakeLatest();

  const char* const threadName;
  std::mutex lock; // guards what follows, and the workers that are idle
  std::vector<Worker*> idle;
  size_t running = 0;
};

} // namespace orva::platform
