#include "companions/net/places.h"

#include "companions/log.h"

#include <algorithm>
#include <atomic>

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace orva::net {
namespace {

constexpr size_t MostForFiles = 256; // descriptors

// The kernel gives out the lowest free descriptor, so its number tells how many are in use, but for those above it:
// connections that have ended leave gaps. They are counted only when few may be left.
size_t DescriptorsInUse(size_t limit) {
  const int lowestFree = open("/", O_PATH | O_CLOEXEC);
  if (lowestFree < 0) return SIZE_MAX;
  close(lowestFree);
  size_t count = size_t(lowestFree);
  if (count + 2 * MostForFiles < limit) return count;
  for (int other = lowestFree + 1; size_t(other) < limit; ++other) count += fcntl(other, F_GETFD) >= 0;
  return count;
}

// Says so at most once a minute: a flood must not fill the log.
void LogShortage(size_t descriptors) {
  static std::atomic<int64_t> lastMinute = -1;
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  const int64_t minute = std::chrono::duration_cast<std::chrono::minutes>(now).count();
  if (lastMinute.exchange(minute) != minute)
    CompanionLog("[NET] few of the process's %zu descriptors are free, so servers take no more connections",
                 descriptors);
}

} // namespace

bool IsFull(size_t connections, size_t most) {
  // A server with few connections may take some of what is kept for files. So the others stay within reach when one
  // server is flooded.
  constexpr size_t Few = 16;
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  const size_t descriptors = limit.rlim_cur, forFiles = std::min(descriptors / 4, MostForFiles);
  const size_t kept = connections < Few ? forFiles / 2 : forFiles;
  const bool isShort = DescriptorsInUse(descriptors) >= descriptors - kept;
  if (isShort) LogShortage(descriptors);
  return isShort || connections >= most;
}

bool MayLeave(const Place& place, size_t count, std::string_view newcomer, size_t newcomers) {
  constexpr std::chrono::seconds TimeToAsk{2};
  constexpr size_t FarFewer = 4;
  switch (place.use) {
    case Place::Use::None:
      // A flood must not push out somebody else's client that is about to ask.
      return count >= newcomers || place.address == newcomer || Place::Clock::now() - place.since > TimeToAsk;
    case Place::Use::Answer:
      return count > newcomers;
    case Place::Use::Stream:
      return count > FarFewer * newcomers;
  }
  return false;
}

} // namespace orva::net
