// A ThreadGate tracks the threads that are inside a section of code, so that a stop can refuse new ones and wait for
// the rest. All functions are safe from any thread, and entering allocates no memory.
#pragma once

#include "platform/leavable_thread.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace orva {

using platform::Patience;
using platform::WithoutLimit;

class ThreadGate {
 public:
  // This thread is inside for as long as the Scope exists. The Scope converts to false when the gate was closed.
  class Scope {
   public:
    explicit Scope(ThreadGate& gate);
    ~Scope();
    Scope(const Scope&) = delete;
    Scope& operator=(const Scope&) = delete;
    explicit operator bool() const { return isAdmitted; }

   private:
    friend class ThreadGate;
    bool IsOwn() const { return thread == std::this_thread::get_id(); }

    ThreadGate& gate;
    const std::thread::id thread = std::this_thread::get_id();
    const std::chrono::steady_clock::time_point entered = std::chrono::steady_clock::now();
    bool isAdmitted;
    mutable const Scope* next; // next scope in the gate's list
  };

  void Close();                // Later scopes are not admitted, but are still waited for.
  bool IsInside() const;       // The result is true when this thread is inside.
  bool IsAnotherStuck() const; // The result is true when another thread has been inside for longer than Patience.
  bool WaitForOthers(std::chrono::milliseconds limit);  // false: another thread is still inside
  void WaitForEarlier(std::chrono::milliseconds limit); // This waits only for the other threads that are inside now.

 private:
  template <class Predicate>
  bool HasScope(Predicate predicate) const;

  mutable std::mutex lock; // It guards the members below.
  std::condition_variable left;
  const Scope* first = nullptr;
  bool isClosed = false;
};

} // namespace orva
