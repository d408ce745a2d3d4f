// An Interruption ends the waits of a thread that waits for files, such as sockets.
#pragma once

#include <cerrno>
#include <chrono>
#include <initializer_list>
#include <system_error>
#include <vector>

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace orva::platform {

class Interruption {
 public:
  Interruption() { // Throws std::system_error at the limit of open files: nobody could end the waits.
    if (file < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
  }
  Interruption(const Interruption&) = delete;
  Interruption& operator=(const Interruption&) = delete;
  ~Interruption() { close(file); }

  void Raise() const { eventfd_write(file, 1); } // for good
  int File() const { return file; }              // for other waits: it can be read once it is raised

  // Waits for one of the files, but no longer than the limit. Returns false once it is raised.
  bool Wait(std::chrono::milliseconds limit, std::initializer_list<pollfd> others = {}) const {
    std::vector<pollfd> files = others;
    files.push_back({file, POLLIN, 0});
    poll(files.data(), files.size(), int(limit.count()));
    return !files.back().revents;
  }

 private:
  const int file = eventfd(0, EFD_CLOEXEC);
};

} // namespace orva::platform
