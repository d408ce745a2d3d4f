// Tracks the threads that are executing a section of code, so that a stop can wait for them.
#pragma once

#include "core/background.h"

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace orva::device {

// How long a stop waits for a callback of the host. It can't wait for ever: the callback may need a lock that the host
// holds while it calls the stop.
inline constexpr std::chrono::milliseconds Patience{2000};
inline constexpr std::chrono::milliseconds WithoutLimit = std::chrono::hours(24 * 365);

// Knows the threads that are inside a piece of code. Safe from any thread.
class Activity {
 public:
  // This thread is inside for as long as the scope lives; false when the activity has been closed.
  class Scope {
   public:
    explicit Scope(Activity& activity);
    ~Scope();
    Scope(const Scope&) = delete;
    Scope& operator=(const Scope&) = delete;
    explicit operator bool() const { return isAdmitted; }

   private:
    friend class Activity;
    Activity& activity;
    const std::thread::id thread = std::this_thread::get_id();
    const std::chrono::steady_clock::time_point entered = std::chrono::steady_clock::now();
    bool isAdmitted;
  };

  void Close();                                         // later scopes are not admitted, though they count
  bool IsInside() const;                                // this thread
  bool IsAnotherStuck() const;                          // inside for longer than Patience
  bool WaitForOthers(std::chrono::milliseconds limit);  // false: another thread is still inside
  void WaitForEarlier(std::chrono::milliseconds limit); // only for the other threads that are inside now

 private:
  static bool IsOwn(const Scope* scope) { return scope->thread == std::this_thread::get_id(); }

  mutable std::mutex lock; // guards the rest
  std::condition_variable left;
  std::vector<const Scope*> scopes;
  bool isClosed = false;
};

} // namespace orva::device
