// A SideThread does one fixed job beside the thread that asks for it. Only that thread begins the job and waits for it.
#pragma once

#include "platform/thread.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace orva::device {

class SideThread {
 public:
  SideThread(const char* name, std::function<void()> job)
      : job(std::move(job)), thread([this, name] { Serve(name); }) {}
  ~SideThread() {
    Become(State::Ending);
    thread.join();
  }

  void Begin() { Become(State::Working); }
  void Wait() {
    std::unique_lock guard(lock);
    changed.wait(guard, [this] { return state != State::Working; });
  }

 private:
  enum class State { Idle, Working, Ending };

  void Become(State next) {
    const std::lock_guard guard(lock);
    state = next;
    changed.notify_all();
  }
  bool WaitForWork() {
    std::unique_lock guard(lock);
    changed.wait(guard, [this] { return state != State::Idle; });
    return state == State::Working;
  }
  void Serve(const char* name) {
    platform::NameThread(name);
    while (WaitForWork()) {
      job();
      Become(State::Idle);
    }
  }

  const std::function<void()> job;
  std::mutex lock; // It guards `state`.
  std::condition_variable changed;
  State state = State::Idle;
  std::thread thread;
};

} // namespace orva::device
