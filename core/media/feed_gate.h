// FeedGate: lets the host's threads into an input one at a time, and none once it is closed.
#pragma once

#include "core/status.h"

#include <atomic>
#include <mutex>
#include <thread>

namespace orva {

class FeedGate {
 public:
  // The status of `feed`. What comes after the close is dropped. A thread that is inside already, and comes again from
  // a callback, is refused: the input's buffers are in use.
  template <class Feed>
  uint32_t Pass(Feed&& feed) {
    if (inside == std::this_thread::get_id()) return status::WrongState;
    const std::lock_guard guard(lock);
    if (isClosed) return status::Success;
    const Visit visit(inside);
    return feed();
  }

  // Waits for the thread that is inside.
  void Close() {
    const std::lock_guard guard(lock);
    isClosed = true;
  }

 private:
  struct Visit {
    explicit Visit(std::atomic<std::thread::id>& inside) : inside(inside) { inside = std::this_thread::get_id(); }
    ~Visit() { inside = std::thread::id(); }
    std::atomic<std::thread::id>& inside;
  };

  std::mutex lock; // guards isClosed and whatever the input keeps for its feeders
  bool isClosed = false;
  std::atomic<std::thread::id> inside;
};

} // namespace orva
