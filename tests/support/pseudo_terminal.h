// This is the far end of a serial line: the library opens Path(), and the test plays the camera.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <stdexcept>
#include <string>
#include <vector>

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

namespace orva::test {

class PseudoTerminal {
 public:
  PseudoTerminal() : master(posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC)) {
    if (master < 0 || grantpt(master) != 0 || unlockpt(master) != 0) throw std::runtime_error("no pseudo-terminal");
    path = ptsname(master);
  }
  ~PseudoTerminal() { Unplug(); }
  PseudoTerminal(const PseudoTerminal&) = delete;
  PseudoTerminal& operator=(const PseudoTerminal&) = delete;

  const std::string& Path() const { return path; }
  int Descriptor() const { return master; }
  // Makes this the only configured port. Call it before the library has threads that read the environment.
  void BecomePort(int number) const { setenv("ORVA_SERIAL_PORTS", (std::to_string(number) + "=" + path).c_str(), 1); }

  void Send(const std::vector<uint8_t>& data) const {
    if (write(master, data.data(), data.size()) != ssize_t(data.size())) throw std::runtime_error("the line is full");
  }

  // Waits for that many bytes; returns fewer if they do not come.
  std::vector<uint8_t> Receive(size_t size) const {
    std::vector<uint8_t> data;
    pollfd watched = {master, POLLIN, 0};
    for (uint8_t byte; data.size() < size && poll(&watched, 1, 30'000) > 0 && read(master, &byte, 1) == 1;)
      data.push_back(byte);
    return data;
  }

  void Unplug() {
    if (master >= 0) close(master);
    master = -1;
  }

 private:
  int master;
  std::string path;
};

} // namespace orva::test
