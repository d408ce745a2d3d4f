#include "companions/net/places.h"

#include <algorithm>

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace orva::net {
namespace {

// The kernel gives out the lowest free descriptor, so its number tells how many are in use.
size_t DescriptorsInUse() {
  const int lowestFree = open("/", O_PATH | O_CLOEXEC);
  if (lowestFree < 0) return SIZE_MAX;
  close(lowestFree);
  return size_t(lowestFree);
}

} // namespace

bool IsFull(size_t connections, size_t most) {
  // A server with few connections may take some of what is kept for files. So the others stay within reach when one
  // server is flooded.
  constexpr size_t Few = 16, MostForFiles = 256;
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  const size_t descriptors = limit.rlim_cur, forFiles = std::min(descriptors / 4, MostForFiles);
  const size_t kept = connections < Few ? forFiles / 2 : forFiles;
  return connections >= most || DescriptorsInUse() >= descriptors - kept;
}

} // namespace orva::net
