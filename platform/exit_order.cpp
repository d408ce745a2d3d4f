#include "platform/exit_order.h"

#include "platform/thread.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>

#include <unistd.h>

namespace orva::platform {
namespace {

std::atomic<void (*)()> exitWork = nullptr;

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

} // namespace orva::platform
