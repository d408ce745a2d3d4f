// A GroupClock synchronizes the members of a group that a host stamps by one clock. The first of them shows the offset
// of that clock from the media clock. So input with the same stamps gets the same time in all members, even if some are
// fed later.
#pragma once

#include "core/stamp.h"

#include <cstdlib>
#include <mutex>
#include <optional>

namespace orva {

class GroupClock {
 public:
  // `own` is the offset that a member sees at its first input. If it is too far from that of the others, the member has
  // another clock.
  int64_t DistanceFor(int64_t own) {
    const std::lock_guard guard(lock);
    if (!distance) distance = own;
    return std::abs(own - *distance) < SameClock ? *distance : own;
  }

 private:
  std::mutex lock; // guards the distance
  std::optional<int64_t> distance;
};

} // namespace orva
