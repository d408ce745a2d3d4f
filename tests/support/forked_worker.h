// A ForkedWorker is a process that its host has forked without starting another program, as Python's multiprocessing
// does. It does nothing, but has all that was open in the host.
#pragma once

#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

namespace orva::test {

class ForkedWorker {
 public:
  ForkedWorker() : process(fork()) {
    constexpr unsigned LongestSeconds = 60; // should the host crash
    if (process) return;
    sleep(LongestSeconds);
    _exit(0);
  }
  ~ForkedWorker() {
    if (process < 0) return;
    kill(process, SIGKILL);
    waitpid(process, nullptr, 0);
  }
  ForkedWorker(const ForkedWorker&) = delete;

 private:
  const pid_t process;
};

} // namespace orva::test
