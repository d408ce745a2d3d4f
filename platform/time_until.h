// What several waits in a row have left of one limit.
#pragma once

#include <algorithm>
#include <chrono>

namespace orva::platform {

// The result is never negative.
inline std::chrono::milliseconds TimeUntil(std::chrono::steady_clock::time_point end) {
  using namespace std::chrono;
  return std::max(ceil<milliseconds>(end - steady_clock::now()), milliseconds(0));
}

} // namespace orva::platform
