// An IntakeGuard notices when one call of libavformat takes in more than any frame, description or playlist needs: a
// broken or hostile sender can make it gather data without end. libavformat has no limit for that, and tells nobody how
// much it holds. But it polls its interrupt before each read, so polls that follow each other closely mean that data
// flow, and then the memory of the process tells the rest. Where many clients connect at once, each has its share in
// what the process takes, by its polls.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace orva::source {

class IntakeGuard {
 public:
  void BeginCall();
  bool Poll(); // returns whether to end the call; libav's own threads poll, too
  // Belongs after the end of a connection. The next one could take as much again unnoticed, if the process still held
  // the memory that this one has freed.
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
