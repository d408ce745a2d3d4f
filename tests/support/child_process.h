// Runs an outside program for the length of a test. It is killed at the end, also when the test crashes.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include <sys/types.h>

namespace orva::test {

class ChildProcess {
 public:
  // The command is one program with its arguments and redirections, as the shell reads them. Make this object on a
  // thread that outlives it.
  explicit ChildProcess(const std::string& command);
  ~ChildProcess();
  ChildProcess(const ChildProcess&) = delete;
  ChildProcess& operator=(const ChildProcess&) = delete;

  pid_t Id() const { return id; }
  bool HasEnded();
  // Returns the exit status, or -1 when a signal ended the program, or it had to be killed after the limit.
  int Wait(std::chrono::milliseconds limit = std::chrono::seconds(60));
  void Signal(int number);
  std::string Output() const; // has standard output and error so far

 private:
  pid_t id;
  int output;
  std::optional<int> status;
};

void StandStill(std::chrono::seconds time); // the test itself, as with SIGSTOP or in a debugger

// Returns whether some process has a listening TCP socket, or any UDP socket, on this port. Nothing connects to it.
bool IsPortOpen(uint16_t port);

} // namespace orva::test
