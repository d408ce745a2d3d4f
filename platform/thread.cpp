#include "platform/thread.h"

#include <atomic>
#include <cerrno>
#include <csignal>

#include <pthread.h>
#include <string_view>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace orva::platform {
namespace {

thread_local bool isNamed = false;

// A child inherits the count of threads that it doesn't have, so it never becomes their owner. One that was forked
// while there were none, as a daemon is, does with its first.
std::atomic<int> namedThreads = 0;
std::atomic<pid_t> owner = getpid();

struct CountedThread {
  CountedThread() {
    NoteThreadStart();
    ++namedThreads;
  }
  ~CountedThread() { --namedThreads; }
};

} // namespace

void NameThread(const char* name) {
  prctl(PR_SET_NAME, name);
  isNamed = true;
  thread_local const CountedThread counted;
  // Libraries write, too: an output to PulseAudio has a file of 64 MB.
  sigset_t failedWrites;
  sigemptyset(&failedWrites);
  for (const int signal : {SIGPIPE, SIGXFSZ}) sigaddset(&failedWrites, signal);
  pthread_sigmask(SIG_BLOCK, &failedWrites, nullptr);
}

// Threads that a library starts for one of ours, such as a decoder's, inherit its name and count as ours too.
bool IsNamedThread() {
  constexpr std::string_view Prefix = "orva-";
  if (isNamed) return true;
  char name[16] = {};
  prctl(PR_GET_NAME, name);
  return std::string_view(name).starts_with(Prefix) &&
         !std::string_view(program_invocation_short_name).starts_with(Prefix);
}

bool AreThreadsInOtherProcess() { return owner != getpid(); }

void NoteThreadStart() {
  if (namedThreads == 0) owner = getpid();
}

void LowerThreadPriority() {
  constexpr int Steps = 5;
  const id_t thread = id_t(gettid());
  setpriority(PRIO_PROCESS, thread, getpriority(PRIO_PROCESS, thread) + Steps);
}

} // namespace orva::platform
