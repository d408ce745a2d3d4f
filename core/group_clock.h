// A GroupClock keeps the members of a synchronized group together that a host stamps by one clock. The first of them
// shows how far that clock is from the media clock. What the others are fed later, but with the same times, lies beside
// it.
#pragma once

#include "core/stamp.h"

#include <cstdlib>
#include <mutex>
#include <optional>

namespace orva {

class GroupClock {
 public:
  // `own` is the distance as a member sees it at its first input. One that is too far from the others' has another
  // clock.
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
