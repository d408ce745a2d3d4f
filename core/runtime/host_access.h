// Once the process has begun to exit, the host's data may be gone: its static objects, or its interpreter. Then nobody
// is called any more. A HostAccess exists while the library calls a function of the host's, with a line of the log,
// too; it converts to false when it must not.
#pragma once

#include "platform/cancellation.h"

#include <atomic>
#include <cstdint>
#include <cxxabi.h>

namespace orva {

class HostAccess {
 public:
  enum class HoldsUp { Work, Nothing }; // where the function doesn't return
  template <class Function>
  explicit HostAccess(Function* function, HoldsUp holdsUp = HoldsUp::Work)
      : HostAccess(reinterpret_cast<const void*>(function), holdsUp) {}
  ~HostAccess();
  HostAccess(const HostAccess&) = delete;
  HostAccess& operator=(const HostAccess&) = delete;
  explicit operator bool() const { return isGranted; }

  // Calls the function. An interpreter that ends takes every thread with it that is in its code, by pthread_exit. That
  // would unwind functions of ours that can't be, so the thread stays here for good.
  template <class Call>
  auto Run(Call call) const {
    try {
      return call();
    } catch (const abi::__forced_unwind&) {
      Stay();
    }
  }

  // Say this of each function that the host hands over, before any call of it.
  template <class Function>
  static void Expect(Function* function) {
    Expect(reinterpret_cast<const void*>(function));
  }

  // Ends it for good, and waits for `Patience` until the calls on other threads have returned.
  static void End();
  static bool HasEnded() { return hasEnded; }
  static bool IsOnThisThread() { return onThisThread > 0; } // the host has called from inside its function
  // After the end: some calls that hold up work have not returned, and won't. They wait for the thread that exits, or
  // it is in one of them.
  static bool IsHeldUp() { return isHeldUp; }

 private:
  HostAccess(const void* function, HoldsUp holdsUp);
  static void Expect(const void* function);
  [[noreturn]] void Stay() const;

  const bool isIdle; // It holds nothing up.
  bool isGranted;
  static inline std::atomic<bool> hasEnded = false, isHeldUp = false;
  static inline std::atomic<int> inProgress = 0, idle = 0;
  static inline std::atomic<bool> hasLostWork = false;
  static inline std::atomic<uint64_t> granted = 0;
  static inline thread_local int onThisThread = 0;
};

// A HostVisit exists while the host is in a function of the library's. The host can't cancel the thread there. But if a
// signal handler of the host's interrupts it and exits, the visit never ends, and keeps the locks that it holds.
class HostVisit {
 public:
  HostVisit() { ++onThisThread; }
  ~HostVisit() { --onThisThread; }
  HostVisit(const HostVisit&) = delete;
  HostVisit& operator=(const HostVisit&) = delete;
  static bool IsOnThisThread() { return onThisThread > 0; }

 private:
  static inline thread_local int onThisThread = 0;
  const platform::CancellationDelay delay;
};

bool IsLogReceiverStuck(); // in a call on another thread

} // namespace orva
