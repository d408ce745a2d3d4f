/*
 * Forks a shell that execs the command, sends its output to a file in memory, and keeps both until
 * destruction. HasEnded collects the exit status once and stores it, and Wait and Signal ask it
 * before they touch the process. The port check is separate and reads the kernel's socket tables.
 */
#include "tests/support/child_process.h"

#include "tests/support/wait.h"

#include <csignal>
#include <fstream>

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace orva::test {

ChildProcess::ChildProcess(const std::string& command) : output(memfd_create("output", MFD_CLOEXEC)) {
  // Built before the fork, since in the child of a program with threads an allocation could wait
  // for a lock that nobody releases. The exec gives the program itself the id that gets the
  // signals.
  const std::string line = "exec " + command;
  const char* const text = line.c_str();
  if ((id = fork()) != 0) return;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  dup2(open("/dev/null", O_RDONLY | O_CLOEXEC), STDIN_FILENO);
  dup2(output, STDOUT_FILENO);
  dup2(output, STDERR_FILENO);
  execl("/bin/sh", "sh", "-c", text, nullptr);
  _exit(127);
}

ChildProcess::~ChildProcess() {
  Wait({});
  close(output);
}

bool ChildProcess::HasEnded() {
  // A failed fork counts as ended with -1, so Signal never hands kill a negative id.
  if (int raw = 0; !status && (id < 0 || waitpid(id, &raw, WNOHANG) == id))
    status = id > 0 && WIFEXITED(raw) ? WEXITSTATUS(raw) : -1;
  return status.has_value();
}

int ChildProcess::Wait(std::chrono::milliseconds limit) {
  if (WaitUntil([this] { return HasEnded(); }, limit)) return *status;
  kill(id, SIGKILL);
  waitpid(id, nullptr, 0);
  return *(status = -1);
}

void ChildProcess::Signal(int number) {
  if (!HasEnded()) kill(id, number);
}

std::string ChildProcess::Output() const {
  std::string text(1 << 20, '\0');
  // Reading at position 0 leaves alone the file offset that the child writes at. At most the first
  // 1 MiB returns.
  text.resize(size_t(std::max<ssize_t>(pread(output, text.data(), text.size(), 0), 0)));
  return text;
}

void StandStill(std::chrono::seconds time) {
  const std::string process = std::to_string(getpid());
  ChildProcess("bash -c 'kill -STOP " + process + "; sleep " + std::to_string(time.count()) + "; kill -CONT " +
               process + "'")
      .Wait();
}

bool IsPortOpen(uint16_t port) {
  constexpr unsigned Listening = 0x0A;
  for (const std::string table : {"tcp", "tcp6", "udp", "udp6"}) {
    std::ifstream file("/proc/thread-self/net/" + table);
    unsigned local, state;
    // A row with 0100007F:1F90 and state 0A gives port 8080, listening.
    for (std::string line; std::getline(file, line);)
      if (sscanf(line.c_str(), "%*s %*[^:]:%x %*s %x", &local, &state) == 2 && local == port &&
          (state == Listening || table.starts_with("udp")))
        return true;
  }
  return false;
}

} // namespace orva::test
