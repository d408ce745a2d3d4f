#include "core/api/limits.h"

#include "core/api/failure.h"
#include "platform/headroom.h"

namespace orva {

Status BlameLimits(Status failure) {
  constexpr size_t Threads = 16, Descriptors = 16; // what one recording takes, with a margin
  if (failure == status::Success || failure == status::InvalidArgument || platform::HasRoomFor(Threads, Descriptors))
    return failure;
  return Fail(status::NoMemory, "the process is at its limit of threads or open files");
}

} // namespace orva
