#include "platform/memory_use.h"

#include "platform/leavable_thread.h"

#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <latch>
#include <malloc.h>
#include <memory>
#include <semaphore>
#include <span>
#include <string_view>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace orva::platform {
namespace {

size_t CountArenas() {
  char* text = nullptr;
  size_t length = 0, count = 0;
  FILE* const stream = open_memstream(&text, &length);
  if (!stream) return 0;
  malloc_info(0, stream);
  std::fclose(stream);
  const std::string_view report(text, length);
  for (size_t at = 0; (at = report.find("<heap nr", at)) != report.npos; ++at) ++count;
  std::free(text);
  return count;
}

size_t CountThreads() { return size_t(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {})); }

// Realtime programs do that with all that they have and will have.
bool IsMemoryLocked() {
  const size_t bytes = size_t(sysconf(_SC_PAGESIZE));
  void* const page = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (page == MAP_FAILED) return true;
  const bool isLocked = madvise(page, bytes, MADV_DONTNEED) != 0;
  munmap(page, bytes);
  return isLocked;
}

// Returns a block that lies behind all that is free in the calling thread's arena.
void* TakeEndOfArena() {
  constexpr size_t BlockBytes = 1 << 20, MostFree = 128 << 20;
  std::array<void*, MostFree / BlockBytes> blocks;
  for (void*& block : blocks) block = std::malloc(BlockBytes);
  for (void* const block : std::span(blocks).first(blocks.size() - 1)) std::free(block);
  return blocks.back();
}

} // namespace

size_t ResidentBytes() {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen("/proc/self/statm", "re"), std::fclose);
  size_t total = 0, resident = 0;
  if (!file || std::fscanf(file.get(), "%zu %zu", &total, &resident) != 2) return 0;
  return resident * size_t(sysconf(_SC_PAGESIZE));
}

// malloc_trim returns what is free between blocks that are in use, but not what is free at the end of an arena, except
// in the first. After codecs that can be 64 MB for each thread that has used one. A new thread gets the arena of one
// that has ended. So there is one for each of those arenas, and holds a block at its end meanwhile.
void ReturnFreeMemory() {
  if (IsMemoryLocked()) return;
  std::counting_semaphore<> held(0);
  std::latch isDone(1);
  std::vector<std::jthread> holders;
  try {
    const size_t arenas = CountArenas(), threads = CountThreads();
    while (holders.size() + threads < arenas)
      holders.emplace_back([&] {
        void* const last = TakeEndOfArena();
        held.release();
        isDone.wait();
        std::free(last);
      });
  } catch (const std::exception&) { // The process can have no more threads: the other arenas keep their ends.
  }
  void* const last = TakeEndOfArena();
  for (size_t i = 0; i < holders.size(); ++i) held.acquire();
  malloc_trim(0);
  isDone.count_down();
  std::free(last);
}

void ReturnFreeMemorySoon() {
  static std::atomic<unsigned> requests = 0;
  if (requests++) return;
  try {
    LeavableThread("orva-memory", [] {
      constexpr std::chrono::seconds Pause{2};
      for (unsigned seen = 0; !requests.compare_exchange_strong(seen, 0);) std::this_thread::sleep_for(Pause);
      ReturnFreeMemory();
    });
  } catch (const std::exception&) {
    requests = 0;
  }
}

} // namespace orva::platform
