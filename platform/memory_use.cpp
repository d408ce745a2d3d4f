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
