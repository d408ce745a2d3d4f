// An event loop is one thread that serves sockets and timers. Unless a class says otherwise, the objects of
// companions/net/ are made, used and destroyed on their loop's thread, and don't outlive the loop. Each may be
// destroyed inside its own handlers, and calls none afterwards.
#pragma once

#include "platform/leavable_thread.h"

#include <atomic>
#include <chrono>
#include <cstddef>
#include <functional>
#include <memory>

namespace asio {
class io_context;
}

namespace orva::net {

using Task = std::function<void()>;
using Milliseconds = std::chrono::milliseconds;

// A standing task is for the frame path: posting it allocates nothing. It must outlive its loop.
class StandingTask {
 public:
  explicit StandingTask(Task task) : task(std::move(task)) {}

 private:
  friend class EventLoop;
  const Task task;
  std::atomic<bool> isWaiting = false;
  alignas(std::max_align_t) std::byte operation[128]; // Asio's record of it while it waits
};

// Every method may be called from any thread.
class EventLoop {
  struct State;

 public:
  // Posts to a loop that may have gone by then; the task is then dropped.
  class Poster {
   public:
    void Post(Task task) const;

   private:
    friend EventLoop;
    std::weak_ptr<State> state;
  };

  explicit EventLoop(const char* threadName);
  // Drops the tasks that still wait. Joins the thread, unless it is called on it.
  ~EventLoop();
  EventLoop(const EventLoop&) = delete;
  EventLoop& operator=(const EventLoop&) = delete;

  void Post(Task task);          // tasks run in the order of posting
  void Post(StandingTask& task); // nothing happens if it is waiting already
  void Call(const Task& task);   // returns when it has run; on the loop's thread it runs at once
  bool IsCurrent() const { return thread.IsCurrent(); }
  Poster MakePoster() const;
  asio::io_context& Context();

 private:
  const std::shared_ptr<State> state;
  const platform::LeavableThread thread;
};

class Timer {
 public:
  explicit Timer(EventLoop& loop);
  ~Timer();
  Timer(const Timer&) = delete;
  Timer& operator=(const Timer&) = delete;

  // These two replace what was set before.
  void Start(Milliseconds delay, Task task);
  void Repeat(Milliseconds period, Task task);
  void Cancel();

 private:
  struct State;
  std::shared_ptr<State> state;
};

} // namespace orva::net
