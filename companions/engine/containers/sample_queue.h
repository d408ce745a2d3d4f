// The bounded queue between the threads that feed a file and the one that writes it. Samples are copied into one ring
// of memory, so that feeding allocates nothing.
#pragma once

#include "companions/engine/containers/container.h"

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>

namespace orva::containers {

class SampleQueue {
 public:
  void Allocate(size_t bytes); // before the first sample

  // False when there is no room. A live source never waits for room. One that has run ahead of the clock waits while
  // it is still ahead: that only slows it down to the pace of the disc.
  bool Push(const Sample& sample);
  void End(); // nothing more is taken

  // Waits for the oldest sample, which stays valid until Pop. None: the queue has ended and is empty.
  std::optional<Sample> Front();
  void Pop();

 private:
  using Clock = std::chrono::steady_clock;

  uint8_t* TakeRoom(size_t bytes);
  Clock::time_point EndOfPatience(const Sample& sample) const;
  Sample Oldest() const;

  std::mutex lock; // guards all members; the bytes of the oldest sample are read without it
  std::condition_variable filled, emptied;
  std::unique_ptr<uint8_t[]> ring;
  size_t capacity = 0, count = 0;
  size_t readAt = 0, writeAt = 0;
  size_t wrapAt = 0; // not 0: samples lie from readAt to here, and on from the start of the ring
  bool hasEnded = false;
  // When the writer last kept up, by the clock and by the samples' times.
  Clock::time_point keptUpAt;
  int64_t keptUpTime = 0;
};

} // namespace orva::containers
