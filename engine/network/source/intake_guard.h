// An IntakeGuard notices when one call of libavformat takes in more than any frame, description or playlist needs: a
// broken or hostile sender can make it gather data without end. libavformat has no limit for that, and doesn't report
// how much it holds. But it polls its interrupt callback before each read, so frequent polls mean that data is coming.
// The guard then watches the memory of the process. If many clients connect at once, the growth is divided among them
// by their polls.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace orva::source {

class IntakeGuard {
 public:
  void BeginCall();
  bool Poll(); // returns whether to end the call; libav's own threads poll, too
  // Call this after the end of a connection. It returns freed memory to the system, which could otherwise hide the
  // growth caused by the next connection.
  void EndConnection();
  bool HasHadTooMuch() const { return hasHadTooMuch; }

 private:
  std::atomic<bool> hasHadTooMuch = false;
  std::atomic<int64_t> checkedAt = 0;   // 0: not in this call
  std::atomic<uint32_t> polls = 0;      // since then
  std::atomic<uint64_t> allPolls = 0;   // of all guards until then
  std::atomic<size_t> lastBytes = 0;    // in use then
  std::atomic<int64_t> taken = 0;       // by this call, roughly
  std::atomic<bool> hasHadMuch = false; // in any call of this connection
};

} // namespace orva::source
