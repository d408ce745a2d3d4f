// Calls a listener on a thread of its own, so that the network never waits for the host.
#pragma once

#include "companions/net/event_loop.h"

#include <atomic>

namespace orva::webrtc {

// Any thread may use this object. The listener owns it, directly or not, and is kept alive during each event: so the
// destructor never has to wait for an event, though it may run on this very thread.
template <class Listener>
class ListenerThread {
 public:
  ListenerThread(const char* threadName, std::weak_ptr<Listener> listener)
      : listener(std::move(listener)), loop(threadName) {}

  // Calls `event(listener)`. `bytes` is the size of what the event has captured.
  template <class Event>
  void Post(Event event, size_t bytes = 0) {
    bytes += BytesOfAnyEvent;
    backlog += bytes;
    loop.Post([this, event = std::move(event), bytes] {
      backlog -= bytes;
      const std::shared_ptr<Listener> kept = isClosed ? nullptr : listener.lock();
      if (kept) event(*kept);
    });
  }

  size_t BacklogBytes() const { return backlog; }
  void Close() { isClosed = true; } // drops the events that wait

 private:
  static constexpr size_t BytesOfAnyEvent = 512;

  const std::weak_ptr<Listener> listener;
  std::atomic<size_t> backlog = 0;
  std::atomic<bool> isClosed = false;
  net::EventLoop loop;
};

} // namespace orva::webrtc
