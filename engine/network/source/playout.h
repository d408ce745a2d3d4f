// Packets wait here between the network and a decoder until they are due, so that neither a slow decoder nor a slow
// host holds up the reading.
#pragma once

#include "engine/network/source/input.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace orva::source {

// The least delay between a packet's timestamp and its arrival, over the last few seconds. So it follows a sender whose
// clock drifts, and a burst of old packets causes no lasting delay.
class ArrivalDelay {
 public:
  void Add(int64_t delay, int64_t now);
  bool IsKnown() const { return windowStart != NoTime; }
  int64_t Least() const { return std::min(current, previous); }

 private:
  int64_t windowStart = NoTime, current = 0, previous = 0;
};

// Tells a consumer that is too slow for its stream from one that was busy for a moment and catches up. The former is
// late for seconds, and not less so at their end.
class SlowConsumer {
 public:
  static constexpr Ticks Late = std::chrono::milliseconds(100);

  // Call this for each frame. The result is true if it is late, and the consumer can't handle all of them.
  bool NoteLateness(Ticks lateness, int64_t now);

 private:
  Ticks mostLate{}; // in the period; 0: it is in time
  int64_t periodStart = 0, slowUntil = 0;
};

// A Playout is a thread that hands packets to a consumer at their due time. It is used from one thread.
class Playout {
 public:
  // Null stands for the end of a sequence of packets. `lateness` is how long the packet has waited behind its due time.
  using Consumer = std::function<void(const SourcePacket* packet, Ticks lateness)>;
  // A consumer that is more than `mostLag` behind loses the waiting packets, and goes on at the next key frame.
  Playout(const char* threadName, Ticks mostLag, Consumer consumer);
  ~Playout(); // drops what waits

  void Push(SourcePacket packet, bool isKeyFrame, int64_t due);
  void Break(); // the consumer gets a null after what waits, and then nothing before a key frame
  // Returns when the consumer has had all packets and the null. They are handed over at once, due or not.
  void Finish();
  int64_t LastDue() const { return lastDue; }

 private:
  struct Entry {
    SourcePacket packet;
    int64_t due;
  };
  void Run();
  void Consume(const SourcePacket* packet, Ticks lateness);

  const char* const threadName;
  const Ticks mostLag;
  const Consumer consumer;
  bool needsKeyFrame = true;
  int64_t lastDue = 0;

  std::mutex lock; // guards the rest; not held while the consumer runs
  std::condition_variable changed;
  std::deque<Entry> waiting;
  size_t waitingBytes = 0;
  bool isFinishing = false, isClosed = false;
  std::thread thread; // starts with the first packet
};

} // namespace orva::source
