// A named thread with a GMainContext of its own, which is that thread's default context: what libsoup and GIO start on
// it also completes on it. The host's default context is never used.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <thread>

#include <glib.h>

namespace orva::call {

// Every method may be called from any thread. SIGPIPE is blocked on the thread, and on those that it starts.
class MainLoop {
  struct State;

 public:
  using Task = std::function<void()>;

  // Posts to a loop that may have gone by then; the task is then dropped.
  class Poster {
   public:
    void Post(Task task) const;

   private:
    friend MainLoop;
    std::weak_ptr<State> state;
  };

  explicit MainLoop(const char* threadName); // a literal
  // Runs what is ready by then, such as the completions of cancelled operations, but drops the tasks that still wait.
  // Joins the thread, unless it is called on it.
  ~MainLoop();
  MainLoop(const MainLoop&) = delete;
  MainLoop& operator=(const MainLoop&) = delete;

  void Post(Task task);        // tasks run in the order of posting
  void Call(const Task& task); // returns when it has run; on the loop's thread it runs at once
  bool IsCurrent() const { return std::this_thread::get_id() == threadId; }
  Poster MakePoster() const;
  GMainContext* Context() const;

 private:
  std::shared_ptr<State> state;
  std::thread thread;
  std::thread::id threadId;
};

// Used and destroyed on its loop's thread, also inside its own task.
class LoopTimer {
 public:
  explicit LoopTimer(const MainLoop& loop) : context(loop.Context()) {}
  ~LoopTimer() { Cancel(); }
  LoopTimer(const LoopTimer&) = delete;
  LoopTimer& operator=(const LoopTimer&) = delete;

  // Both replace what was set before.
  void Start(std::chrono::milliseconds delay, MainLoop::Task task) { Set(delay, std::move(task), G_SOURCE_REMOVE); }
  void Repeat(std::chrono::milliseconds period, MainLoop::Task task) {
    Set(period, std::move(task), G_SOURCE_CONTINUE);
  }
  void Cancel();

 private:
  void Set(std::chrono::milliseconds delay, MainLoop::Task task, bool repeats);

  GMainContext* const context;
  GSource* source = nullptr;
};

} // namespace orva::call
