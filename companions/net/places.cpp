#include "companions/net/places.h"

#include "companions/log.h"
#include "companions/net/endpoint.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <mutex>
#include <unordered_map>

#include <sys/resource.h>

namespace orva::net {
namespace {

// Browsers open six connections, and many people can share an address.
constexpr size_t ShareOf(size_t places) { return 8 + places / 16; }

// RLIMIT_NOFILE sets how many descriptors the process has. Servers leave the highest of them to its files.
size_t DescriptorsForClients() {
  constexpr size_t MostForFiles = 256;
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  const size_t descriptors = std::min<rlim_t>(limit.rlim_cur, INT_MAX);
  return descriptors - std::min(descriptors / 4, MostForFiles);
}

// Says so at most once a minute: a flood must not fill the log.
void LogRefusal(const std::string& address, size_t places) {
  static std::atomic<int64_t> lastMinute = -1;
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  const int64_t minute = std::chrono::duration_cast<std::chrono::minutes>(now).count();
  if (lastMinute.exchange(minute) != minute)
    CompanionLog("[NET] %s is refused: %zu clients are connected, and the server or the process has room for few more",
                 address.c_str(), places);
}

} // namespace

struct Places::Taken {
  std::mutex lock; // guards the others
  std::unordered_map<uint64_t, size_t> byOwner;
  size_t count = 0;
};

Places::Places(size_t most) : most(most), taken(std::make_shared<Taken>()) {}

// The kernel gives out the lowest free descriptor, so that of a new client tells how many are in use.
Place Places::Take(const std::string& address, int socket) {
  const uint64_t owner = OwnerOf(address);
  const size_t descriptors = DescriptorsForClients(), number = size_t(socket);
  const std::lock_guard guard(taken->lock);
  const bool isFull = taken->count >= most || number >= descriptors;
  const bool isNearlyFull = taken->count >= most / 4 * 3 || number >= descriptors / 4 * 3;
  const auto held = taken->byOwner.find(owner);
  const bool hasItsShare = held != taken->byOwner.end() && held->second >= ShareOf(taken->count);
  if (isFull || (isNearlyFull && hasItsShare)) {
    LogRefusal(address, taken->count);
    return nullptr;
  }
  ++taken->byOwner[owner];
  ++taken->count;
  return {taken.get(), [taken = taken, owner](const void*) {
            const std::lock_guard guard(taken->lock);
            if (!--taken->byOwner[owner]) taken->byOwner.erase(owner);
            --taken->count;
          }};
}

} // namespace orva::net
