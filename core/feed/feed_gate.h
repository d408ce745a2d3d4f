// A FeedGate is a mutex for an input. It detects deadlock and can be closed for good.
#pragma once

#include "core/api/failure.h"
#include "core/api/status.h"

#include <condition_variable>

namespace orva {

class FeedGate {
 public:
  // Returns the status of `feed`; after Close the input is dropped with success. Host callbacks run inside gates and
  // may feed again: a thread that would wait for itself, directly or through other feeders, gets status::WrongState. So
  // does one that has waited for seconds, since a callback may wait for it in a way that nobody sees.
  template <class Feed>
  Status Pass(Feed&& feed) {
    const Entry entry = Enter();
    if (entry != Entry::Granted)
      return entry == Entry::Closed ? status::Success
                                    : Fail(status::WrongState, "fed from a callback that this feed is waiting for");
    const Visit visit = {*this};
    return feed();
  }

  // Waits for the thread that is inside. A stop does so in the background (see Worker::Stop).
  void Close();

 private:
  enum class Entry { Granted, Closed, WouldWaitForItself };
  struct Feeder {
    const FeedGate* waitsAt = nullptr;
  };
  struct Visit {
    ~Visit() { gate.Leave(); }
    FeedGate& gate;
  };

  Entry Enter();
  void Leave();
  bool WaitsFor(const Feeder& feeder) const;

  // One lock for all gates guards these and the feeders. It is held only to enter and to leave.
  const Feeder* inside = nullptr;
  bool isClosed = false;
  std::condition_variable changed;
};

} // namespace orva
