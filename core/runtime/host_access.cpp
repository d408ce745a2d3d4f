#include "core/runtime/host_access.h"

#include "platform/interpreter.h"
#include "platform/leavable_thread.h"
#include "platform/thread.h"

#include <bit>
#include <cstdlib>
#include <thread>

namespace orva {
namespace {

template <class Condition>
void WaitWhile(Condition holds) {
  const auto deadline = std::chrono::steady_clock::now() + platform::Patience;
  while (holds() && std::chrono::steady_clock::now() < deadline)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// An exit begins with the thread-local objects of its thread, which is mostly the one that has loaded the library. What
// this object registers then runs before all that the host has registered. It does no harm when just the thread ends.
struct ExitNotice {
  ~ExitNotice() { (void)std::atexit(HostAccess::End); }
};
[[maybe_unused]] const bool hasNotice = [] {
  thread_local const ExitNotice notice;
  return true;
}();

} // namespace

void HostAccess::Expect(const void* function) {
  platform::FollowInterpreterOfHost(function, [] { WaitWhile([] { return inProgress > onThisThread; }); });
}

// The call is counted first, so that End waits for all who still see the access granted. So does an interpreter.
HostAccess::HostAccess(const void* function, HoldsUp holdsUp) : isIdle(holdsUp == HoldsUp::Nothing) {
  platform::FollowInterpreterOfCall(function);
  ++inProgress;
  idle += isIdle;
  ++onThisThread;
  isGranted = !hasEnded && !platform::HasLostInterpreter(function);
}

// Where another thread exits, there is no notice. An exit destroys first what was made last, and a callback may have
// made data of its own. So End is registered behind it: after the first call, and again each time that the number of
// calls has doubled, since entries are never freed.
HostAccess::~HostAccess() {
  --onThisThread;
  idle -= isIdle;
  --inProgress;
  if (std::has_single_bit(++granted)) (void)std::atexit(End);
}

void HostAccess::Stay() const {
  if (!isIdle) hasLostWork = true;
  --onThisThread;
  idle -= isIdle;
  --inProgress;
  while (true) std::this_thread::sleep_for(std::chrono::hours(1));
}

void HostAccess::End() {
  if (hasEnded.exchange(true) || platform::AreThreadsInOtherProcess()) return;
  const auto hasOthers = [] { return inProgress > onThisThread; };
  WaitWhile(hasOthers);
  isHeldUp = onThisThread || inProgress > idle || hasLostWork;
}

} // namespace orva
