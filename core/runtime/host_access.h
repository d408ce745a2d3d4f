// Once the process has begun to exit, the host's data may be gone: its static objects, or its interpreter. Then nobody
// is called any more. A HostAccess exists while the library calls a function of the host's, with a line of the log,
// too; it converts to false when it must not.
#pragma once

#include <atomic>
#include <cstdint>

namespace orva {

class HostAccess {
 public:
  template <class Function>
  explicit HostAccess(Function* function) : HostAccess(reinterpret_cast<const void*>(function)) {}
  ~HostAccess();
  HostAccess(const HostAccess&) = delete;
  HostAccess& operator=(const HostAccess&) = delete;
  explicit operator bool() const { return isGranted; }

  // Ends it for good, and waits for `Patience` until the calls on other threads have returned.
  static void End();
  static bool HasEnded() { return hasEnded; }
  // After the end: some calls have not returned, and won't. They wait for the thread that exits, or it is in one of
  // them.
  static bool IsHeldUp() { return isHeldUp; }

 private:
  explicit HostAccess(const void* function);

  bool isGranted;
  static inline std::atomic<bool> hasEnded = false, isHeldUp = false;
  static inline std::atomic<int> inProgress = 0;
  static inline std::atomic<uint64_t> granted = 0;
  static inline thread_local int onThisThread = 0;
};

bool IsLogReceiverStuck(); // in a call on another thread

} // namespace orva
