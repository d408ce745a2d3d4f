#include "tests/support/process.h"

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

#include <malloc.h>
#include <unistd.h>

extern "C" [[gnu::weak]] size_t __sanitizer_get_current_allocated_bytes();

namespace orva::test {
namespace {

// The list of threads ends early where one of them ends while it is read, so it can't be counted.
size_t CountAllThreads() {
  std::ifstream status("/proc/self/status");
  for (std::string word; status >> word;)
    if (size_t count = 0; word == "Threads:" && status >> count) return count;
  throw std::runtime_error("the kernel doesn't say how many threads there are");
}

size_t CountThreads(const std::string& partOfStatus) {
  size_t count = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task"))
    if (std::string status; std::getline(std::ifstream(thread.path() / "stat"), status))
      count += status.find(partOfStatus) != std::string::npos;
  return count;
}

} // namespace

size_t ThreadCount() { return CountAllThreads() - NamedThreadCount("[pango] fontcon"); }
size_t OpenFileCount() { return size_t(std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {})); }

size_t BusyThreadCount(std::string_view name) { return CountThreads("(" + std::string(name) + ") R"); }
size_t NamedThreadCount(std::string_view name) { return CountThreads("(" + std::string(name) + ") "); }

size_t ResidentBytes() {
  size_t total = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> total >> resident;
  return resident * size_t(sysconf(_SC_PAGESIZE));
}

size_t HeapBytes() {
  if (__sanitizer_get_current_allocated_bytes) return __sanitizer_get_current_allocated_bytes();
  const struct mallinfo2 heap = mallinfo2();
  return heap.uordblks + heap.hblkhd;
}

} // namespace orva::test
