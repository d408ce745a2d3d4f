#include "platform/memory_use.h"

#include "platform/leavable_thread.h"

#include <atomic>
#include <cstdio>
#include <malloc.h>
#include <memory>
#include <thread>
#include <unistd.h>

namespace orva::platform {

size_t ResidentBytes() {
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen("/proc/self/statm", "re"), std::fclose);
  size_t total = 0, resident = 0;
  if (!file || std::fscanf(file.get(), "%zu %zu", &total, &resident) != 2) return 0;
  return resident * size_t(sysconf(_SC_PAGESIZE));
}

void ReturnFreeMemory() { malloc_trim(0); }

void ReturnFreeMemorySoon() {
  static std::atomic<bool> isDue = false;
  if (isDue.exchange(true)) return;
  try {
    LeavableThread("orva-memory", [] {
      std::this_thread::sleep_for(std::chrono::seconds(5));
      isDue = false;
      ReturnFreeMemory();
    });
  } catch (const std::exception&) {
    isDue = false;
  }
}

} // namespace orva::platform
