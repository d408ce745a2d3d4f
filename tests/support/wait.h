// Waits for what another thread brings about. The limit is only there to end a test that has failed.
#pragma once

#include <chrono>
#include <thread>

namespace orva::test {

template <class Condition>
[[nodiscard]] bool WaitUntil(Condition&& isMet, std::chrono::milliseconds limit = std::chrono::seconds(30)) {
  const auto end = std::chrono::steady_clock::now() + limit;
  while (!isMet()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  return true;
}

} // namespace orva::test
