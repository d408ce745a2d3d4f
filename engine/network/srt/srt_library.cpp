#include "engine/network/srt/srt_library.h"

#include "companions/log.h"
#include "platform/exit_order.h"
#include "platform/leavable_thread.h"

#include <cstdlib>
#include <exception>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <utility>

#include <srt/srt.h>

namespace orva::network {
namespace {

using Clock = std::chrono::steady_clock;

// libsrt keeps each closed socket for a second. A process that exits can't wait that long, and libsrt's threads usually
// need a socket for a much shorter time.
constexpr std::chrono::milliseconds TimeForThreads{1100}, TimeAtExit{100};

// The user of libsrt that all calls share.
class CallKeeper {
 public:
  void Begin() {
    const std::lock_guard guard(lock);
    ++calls;
    if (!std::exchange(isUser, true)) srt_startup();
  }

  void End() {
    const std::lock_guard guard(lock);
    --calls;
    lastEnd = Clock::now();
    if (calls || std::exchange(isLeaving, true)) return;
    try {
      platform::LeavableThread("orva-finish", [this] { Leave(); });
    } catch (const std::exception&) {
      isLeaving = false; // without a thread it ends after a later call, or at the exit
    }
  }

  void LeaveAtExit() {
    const std::lock_guard guard(lock);
    if (!std::exchange(isUser, false)) return;
    std::this_thread::sleep_until(lastEnd + TimeAtExit);
    srt_cleanup();
  }

 private:
  void Leave() {
    std::unique_lock guard(lock);
    while (!calls && Clock::now() < lastEnd + TimeForThreads) {
      const Clock::time_point due = lastEnd + TimeForThreads;
      guard.unlock();
      std::this_thread::sleep_until(due);
      guard.lock();
    }
    isLeaving = false;
    if (!calls && std::exchange(isUser, false)) srt_cleanup();
  }

  std::mutex lock; // guards the rest
  size_t calls = 0;
  bool isUser = false, isLeaving = false;
  Clock::time_point lastEnd = {};
};

CallKeeper& Keeper() {
  static auto& keeper = *new CallKeeper; // its thread may still run while the host exits
  return keeper;
}

} // namespace

void PrepareSrt() {
  if (platform::MustLeaveLibraries()) throw std::runtime_error("the process exits");
  static std::once_flag once;
  std::call_once(once, [] {
    srt_startup(); // This makes the data that libsrt frees at the exit.
    (void)std::atexit([] { Keeper().LeaveAtExit(); });
    platform::EndChildBeforeUsedLibraries();
    platform::ExitBeforeUsedLibraries();
    srt_cleanup();
    srt_setlogflags(SRT_LOGF_DISABLE_TIME | SRT_LOGF_DISABLE_THREADNAME | SRT_LOGF_DISABLE_EOL);
    srt_setloghandler(nullptr, [](void*, int level, const char*, int, const char*, const char* message) {
      if (level <= LOG_ERR) CompanionLog("[SRT] %s", message);
    });
  });
}

SrtCall::SrtCall() {
  PrepareSrt();
  Keeper().Begin();
}

SrtCall::~SrtCall() { Keeper().End(); }

} // namespace orva::network
