#include "platform/exit_order.h"

#include "platform/thread.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include <unistd.h>

namespace orva::platform {
namespace {

std::atomic<void (*)()> exitWork = nullptr;
std::atomic<bool> mustLeaveLibraries = false;

} // namespace

void SetExitWork(void (*work)()) { exitWork = work; }

void ExitBeforeUsedLibraries() {
  // When there is no memory for the entry, the work runs later, as for a process that uses none of these libraries.
  (void)std::atexit([] {
    if (const auto work = exitWork.load()) work();
  });
}

void EndChildBeforeUsedLibraries() {
  const auto end = [](int status, void*) {
    if (!AreThreadsInOtherProcess()) return;
    std::fflush(nullptr);
    _exit(status);
  };
  (void)on_exit(end, nullptr); // unlike others, such a function learns the status
}

void LeaveLibraries() {
  constexpr std::chrono::milliseconds LongestCall{200};
  mustLeaveLibraries = true;
  std::this_thread::sleep_for(LongestCall);
}

bool MustLeaveLibraries() { return mustLeaveLibraries; }

} // namespace orva::platform
