/*
 * Jobs run on detached threads that are used again. Run hands a job to the worker that became idle
 * last, or starts one, and Serve takes that worker's jobs until it is woken without one. Both
 * change the shared state under one lock.
 */
#include "platform/thread_pool.h"

#include "platform/thread.h"

#include <thread>
#include <utility>

namespace orva::platform {

std::future<void> ThreadPool::Run(std::function<void()> job) {
  const std::lock_guard guard(lock);
  if (idle.empty()) {
    idle.reserve(running + 1); // a worker never fails to come back
    auto worker = std::make_unique<Worker>();
    Worker* const started = worker.get();
    NoteThreadStart();
    std::thread([this, worker = std::move(worker)] { Serve(*worker); }).detach();
    idle.push_back(started);
  }
  Worker& worker = *idle.back();
  worker.job = std::move(job);
  std::future<void> done = worker.done.get_future();
  ++running;
  WakeLatest();
  return done;
}

void ThreadPool::WakeLatest() {
  idle.back()->isIdle = false;
  idle.back()->wake.notify_one();
  idle.pop_back();
}

void ThreadPool::Serve(Worker& worker) {
  NameThread(threadName);
  std::unique_lock guard(lock);
  while (worker.job) {
    guard.unlock();
    std::exchange(worker.job, nullptr)();
    std::promise<void> done = std::exchange(worker.done, {});
    guard.lock();
    --running;
    worker.isIdle = true;
    // Of two running jobs, the first to end leaves 1 running and 1 idle, so its worker stays. The
    // second leaves 0 and 2, so both workers are woken and end.
    idle.push_back(&worker);
    while (idle.size() > running) WakeLatest();
    done.set_value();
    worker.wake.wait(guard, [&] { return !worker.isIdle; });
  }
}

} // namespace orva::platform
