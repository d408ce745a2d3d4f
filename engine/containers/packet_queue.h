// A WriteQueue lies between the threads that feed a file and the one that writes it. It is bounded, and copies packets
// into memory that is used again and again, so that feeding allocates nothing.
#pragma once

#include "engine/containers/track.h"

#include <memory>

namespace orva::containers {

class WriteQueue {
 public:
  virtual ~WriteQueue() = default;

  // Comes before the first packet, with the most that it may need to hold. False: there is not so much memory now.
  virtual bool Allocate(size_t bytes) = 0;
  virtual bool Push(const TrackPacket& packet) = 0; // false: the packet is lost
  virtual void End() = 0;                           // nothing more is taken
  // Waits until the queue has room, as Push would. Call this between two packets, without a lock, so that Push needs
  // not wait while a lock is held.
  virtual void AwaitRoom() {}

  virtual bool HasRoom() = 0; // for what comes in the next seconds

  // Waits for the oldest packet, which stays valid until Pop. There is none once the queue has ended and is empty.
  virtual std::optional<TrackPacket> Front() = 0;
  virtual void Pop() = 0;
};

// This queue hands each packet on at once. When it is full, a live source doesn't wait but loses packets. A source that
// runs ahead of real time waits for as long as it is ahead, which slows it to the speed of the disk.
std::unique_ptr<WriteQueue> MakeLiveQueue();

// This queue hands packets on in batches, since waking the writer for each would cost more than writing it. It loses
// none.
std::unique_ptr<WriteQueue> MakeOfflineQueue();

} // namespace orva::containers
