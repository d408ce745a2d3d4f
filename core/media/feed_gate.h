// FeedGate: lets the host's threads into an input one at a time, and none once it is closed.
#pragma once

#include "core/status.h"

#include <condition_variable>

namespace orva {

class FeedGate {
 public:
  // The status of `feed`. What comes after the close is dropped. Callbacks are made inside the gates and may feed in
  // their turn: a thread that would then wait for itself, directly or through other feeders, is refused.
  template <class Feed>
  uint32_t Pass(Feed&& feed) {
    const Entry entry = Enter();
    if (entry != Entry::Granted) return entry == Entry::Closed ? status::Success : status::WrongState;
    const Visit visit = {*this};
    return feed();
  }

  // Waits for the thread that is inside.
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
