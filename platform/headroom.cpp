#include "platform/headroom.h"

#include <latch>
#include <system_error>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <unistd.h>

namespace orva::platform {
namespace {

bool HasDescriptors(size_t count) {
  std::vector<int> files;
  files.reserve(count);
  while (files.size() < count) {
    const int file = open("/", O_PATH | O_CLOEXEC); // also in a chroot, which may have no /dev
    if (file < 0) break;
    files.push_back(file);
  }
  for (const int file : files) close(file);
  return files.size() == count;
}

bool HasThreads(size_t count) {
  std::latch end(1);
  std::vector<std::thread> threads;
  threads.reserve(count);
  try {
    while (threads.size() < count) threads.emplace_back([&end] { end.wait(); });
  } catch (const std::system_error&) { // the limit
  }
  end.count_down();
  for (std::thread& thread : threads) thread.join();
  return threads.size() == count;
}

} // namespace

bool HasRoomFor(size_t threads, size_t descriptors) { return HasDescriptors(descriptors) && HasThreads(threads); }

void RequireRoomFor(size_t threads, size_t descriptors) {
  if (!HasRoomFor(threads, descriptors))
    throw std::system_error(std::make_error_code(std::errc::resource_unavailable_try_again),
                            "the process is at its limit of threads or open files");
}

} // namespace orva::platform
