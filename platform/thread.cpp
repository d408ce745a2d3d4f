#include "platform/thread.h"

#include <csignal>

#include <pthread.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace orva::platform {
namespace {

thread_local bool isNamed = false;

} // namespace

void NameThread(const char* name) {
  prctl(PR_SET_NAME, name);
  isNamed = true;
  sigset_t brokenPipe;
  sigemptyset(&brokenPipe);
  sigaddset(&brokenPipe, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);
}

bool IsNamedThread() { return isNamed; }

void LowerThreadPriority() {
  constexpr int Steps = 5;
  const id_t thread = id_t(gettid());
  setpriority(PRIO_PROCESS, thread, getpriority(PRIO_PROCESS, thread) + Steps);
}

} // namespace orva::platform
