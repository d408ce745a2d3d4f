#include "tests/support/shifted_clock.h"

#include <atomic>
#include <cstdint>
#include <ctime>

#include <sys/syscall.h>
#include <unistd.h>

namespace {

constexpr int64_t NanosecondsPerSecond = 1'000'000'000;
std::atomic<int64_t> shift = 0; // in nanoseconds

} // namespace

// The shared libraries of the process, libstdc++ among them, call this one in place of the C library's.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
  const long result = syscall(SYS_clock_gettime, clock, time);
  if (result == 0 && clock == CLOCK_REALTIME) {
    const int64_t shifted = time->tv_sec * NanosecondsPerSecond + time->tv_nsec + shift;
    *time = {shifted / NanosecondsPerSecond, shifted % NanosecondsPerSecond};
  }
  return int(result);
}

namespace orva::test {

void ShiftWallClock(double seconds) { shift = int64_t(seconds * double(NanosecondsPerSecond)); }

} // namespace orva::test
