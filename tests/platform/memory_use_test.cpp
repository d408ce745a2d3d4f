#include "platform/memory_use.h"

#include <cstring>
#include <gtest/gtest.h>
#include <latch>
#include <memory>
#include <thread>
#include <vector>

namespace orva::platform {
namespace {

constexpr size_t Megabyte = 1 << 20;

// As encoders do, each thread frees blocks that malloc takes from the system at first, and keeps later.
TEST(MemoryUse, OfThreadsThatHaveEndedIsGivenBack) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "sanitizers keep what is freed";
#endif
  constexpr size_t Threads = 8, BlockBytes = 20 * Megabyte;
  const size_t before = ResidentBytes();
  for (int peak = 0; peak < 2; ++peak) {
    std::latch haveBlock(Threads);
    std::vector<std::jthread> threads;
    while (threads.size() < Threads)
      threads.emplace_back([&] {
        const auto block = std::make_unique_for_overwrite<uint8_t[]>(BlockBytes);
        std::memset(block.get(), 1, BlockBytes);
        haveBlock.arrive_and_wait();
      });
  }
  ReturnFreeMemory();
  EXPECT_LT(ResidentBytes(), before + BlockBytes);
}

} // namespace
} // namespace orva::platform
