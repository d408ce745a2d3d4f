// Lets a test change what the kernel's drivers answer to this process, as if other hardware were there. The program's
// own open() and ioctl() interpose the system's then, so the library and ALSA reach the drivers only through them.
// Other programs that the test starts reach them directly.
//
// Only programs that name driver_answers.cpp among their sources have this.
#pragma once

#include <functional>
#include <memory>
#include <string>

namespace orva::test {

struct DriverCall {
  int file;
  unsigned long request;
  void* argument;

  template <class Record>
  Record& As() const {
    return *static_cast<Record*>(argument);
  }
  int Ask(unsigned long otherRequest, void* otherArgument) const; // Returns 0 or an errno, as the next does.
  int PassOn() const { return Ask(request, argument); }
};

class DriverAnswers {
 public:
  using Answer = std::function<int(const DriverCall&)>;                  // 0, or the errno of a refusal
  using Opener = std::function<int(const std::string& path, int flags)>; // a file, or -1 and errno
  static int Open(const std::string& path, int flags);                   // The kernel does it.
  static bool IsOpen(const std::string& path);                           // by this process

  // `node` is what the paths of the devices begin with, such as "/dev/video" or "/dev/snd/pcm". Any thread may call.
  DriverAnswers(const std::string& node, Answer answer, Opener opener = Open);
  ~DriverAnswers();
  DriverAnswers(const DriverAnswers&) = delete;

  struct Changed;

 private:
  const std::shared_ptr<const Changed> changed;
};

} // namespace orva::test
