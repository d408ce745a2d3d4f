// The bounded queue between the threads that feed a file and the one that writes it. Packets are copied into one ring
// of memory, so that feeding allocates nothing.
#pragma once

#include "companions/engine/containers/container.h"

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>

namespace orva::containers {

class WriteQueue {
 public:
  void Allocate(size_t bytes); // before the first packet

  // False when the queue is full. A live source never waits for space. A source that runs ahead of real time waits for
  // as long as it is ahead, which only slows it to the speed of the disk.
  bool Push(const TrackPacket& packet);
  void End(); // nothing more is taken

  // Waits for the oldest packet, which stays valid until Pop. None: the queue has ended and is empty.
  std::optional<TrackPacket> Front();
  void Pop();

 private:
  using Clock = std::chrono::steady_clock;

  uint8_t* TakeSpace(size_t bytes);
  Clock::time_point EndOfPatience(const TrackPacket& packet) const;
  TrackPacket Oldest() const;

  std::mutex lock; // guards all members; the bytes of the oldest packet are read without it
  std::condition_variable filled, emptied;
  std::unique_ptr<uint8_t[]> ring;
  size_t capacity = 0, count = 0;
  size_t readAt = 0, writeAt = 0;
  size_t wrapAt = 0; // not 0: packets lie from readAt to here, and on from the start of the ring
  bool hasEnded = false;
  // When the writer last kept up, by the clock and by the packets' times.
  Clock::time_point keptUpAt;
  int64_t keptUpTime = 0;
};

} // namespace orva::containers
