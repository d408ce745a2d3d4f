// A WriteQueue lies between the threads that feed a file and the one that writes it. It is bounded, and copies packets
// into memory that is used again and again, so that feeding allocates nothing.
#pragma once

#include "engine/containers/track.h"

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>

namespace orva::containers {

class WriteQueue {
 public:
  // When the queue is full, a live source doesn't wait but loses packets. If it runs ahead of real time, it waits for
  // as long as it is ahead, which slows it to the speed of the disk. An offline source waits until there is room.
  explicit WriteQueue(bool isOffline) : isOffline(isOffline) {}

  // Comes before the first packet, with the most that it may need to hold. False: there is not so much memory now.
  bool Allocate(size_t bytes);
  bool Push(const TrackPacket& packet); // false: the packet is lost
  void End();                           // nothing more is taken
  // Waits until the queue has room, as Push would. Call this between two packets, without a lock, so that Push needs
  // not wait while a lock is held.
  void AwaitRoom();

  bool HasRoom() const; // for what comes in the next seconds

  // Waits for the oldest packet, which stays valid until Pop. There is none once the queue has ended and is empty.
  std::optional<TrackPacket> Front();
  void Pop();

 private:
  using Clock = std::chrono::steady_clock;

  bool Reserve(size_t bytes);       // for an empty queue
  uint8_t* TakeSpace(size_t bytes); // null: there is none
  // Returns whether there is space for many packets, so that nobody is woken for one.
  bool HasSpace() const {
    const size_t space = wrapAt ? readAt - writeAt : std::max(capacity - writeAt, readAt);
    return hasEnded || space >= std::max(capacity / 4, largestBytes);
  }
  void AwaitSpace(std::unique_lock<std::mutex>& guard);
  // Returns whether an idle writer is to begin again. Offline that takes more than one packet, too, unless they leave
  // no space for the next.
  bool HasWork() const { return hasEnded || writeAt >= (isOffline ? 1 << 20 : 1) || (count && !HasSpace()); }
  void NoteKeptUp(int64_t time);
  TrackPacket Oldest() const;

  const bool isOffline;
  mutable std::mutex lock; // guards the rest; the bytes of the oldest packet are read without it
  std::condition_variable filled, emptied;
  std::unique_ptr<uint8_t[]> ring;
  size_t capacity = 0, count = 0;
  size_t largestBytes = 0; // of a packet so far
  size_t readAt = 0, writeAt = 0;
  size_t wrapAt = 0; // not 0: packets lie from readAt to here, and on from the start of the ring
  bool hasEnded = false;
  // These say when the writer last kept up, by the clock and by the packets' times.
  Clock::time_point keptUpAt;
  int64_t keptUpTime = 0;
  int64_t newestTime = INT64_MIN; // of all packets so far
};

} // namespace orva::containers
