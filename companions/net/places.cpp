#include "companions/net/places.h"

#include "companions/log.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <mutex>

#include <fcntl.h>
#include <sys/resource.h>

namespace orva::net {
namespace {

constexpr size_t MostForFiles = 256; // descriptors

// The kernel gives out the lowest free descriptor, so the highest ones tell how many are left. Below them there are
// only the gaps that others have just left, and which are filled at once.
size_t CountFreeDescriptors(size_t limit) {
  constexpr size_t Highest = 2 * MostForFiles;
  size_t count = 0;
  for (size_t number = limit - std::min(limit, Highest); number < limit; ++number)
    count += fcntl(int(number), F_GETFD) < 0;
  return count;
}

// In a flood, counting the descriptors for each connection would take most of the time. So each accepted connection
// subtracts one until they are counted again.
struct FreeDescriptors {
  std::mutex lock; // guards the others
  size_t count = 0, limit = 0;
  std::chrono::steady_clock::time_point counted = {};

  bool IsShort(size_t limitNow, size_t kept, size_t taken) {
    constexpr std::chrono::milliseconds Period{5};
    const std::lock_guard guard(lock);
    const auto now = std::chrono::steady_clock::now();
    if (limit != limitNow || now - counted > Period) {
      count = CountFreeDescriptors(limit = limitNow);
      counted = now;
    }
    if (count <= kept) return true;
    count -= taken;
    return false;
  }
};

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

bool IsFull(size_t connections, size_t most, size_t few, bool hasCome) {
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  const size_t descriptors = std::min<rlim_t>(limit.rlim_cur, INT_MAX),
               forFiles = std::min(descriptors / 4, MostForFiles);
  const size_t kept = connections < std::min(few, std::max<size_t>(forFiles / 4, 16)) ? forFiles / 2 : forFiles;
  static auto& free = *new FreeDescriptors; // a server may still run while the host exits
  // A connection that is not accepted yet will need one more.
  const bool isShort = hasCome ? free.IsShort(descriptors, kept, 1) : free.IsShort(descriptors, kept + 1, 0);
  if (isShort) LogShortage(descriptors);
  return isShort || connections >= most;
}

bool IsAboutToAsk(const Place& place) {
  constexpr std::chrono::seconds TimeToAsk{2};
  return Place::Clock::now() - place.since < TimeToAsk;
}

int TurnToLeave(const Place& place, bool hasFairShare, bool areFewNew) {
  enum Turn { Idle, PlayerOfMany, New, Player };
  if (place.use == Place::Use::Stream) return hasFairShare ? Player : PlayerOfMany;
  return hasFairShare && areFewNew && place.use != Place::Use::Answer && IsAboutToAsk(place) ? New : Idle;
}

bool MayLeave(const Place& place, size_t count, const Newcomer& newcomer) {
  constexpr size_t FarFewer = 4;
  switch (place.use) {
    case Place::Use::Silent:
    case Place::Use::None:
      // A flood must not push out another owner's client that is about to send its request.
      return !newcomer.isFloodish || count >= newcomer.count || place.owner == newcomer.owner || !IsAboutToAsk(place);
    case Place::Use::Answer:
      return count > newcomer.count;
    case Place::Use::Stream:
      return count > FarFewer * newcomer.count;
  }
  return false;
}

} // namespace orva::net
