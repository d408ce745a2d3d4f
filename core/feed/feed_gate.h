// A FeedGate lets in one feeding thread at a time, until it is closed for good.
#pragma once

#include "core/api/failure.h"
#include "core/api/host_callback.h"

#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

namespace orva {

class FeedGate {
 public:
  explicit FeedGate(const HostCalls& owner) : owner(owner) {}

  // Returns the status of `feed`; after Close the input is dropped with success. Host callbacks run inside gates and
  // may feed again: a thread that would wait for itself gets status::WrongState. So does one that has waited for
  // seconds, since two callbacks may wait for each other.
  template <class Feed>
  Status Pass(Feed&& feed) {
    if (const std::optional<Status> refusal = Enter()) return *refusal;
    const Visit visit = {*this};
    return feed();
  }

  // Waits for the thread that is inside. A stop does so in the background (see Worker::Stop).
  void Close();

 private:
  struct Visit {
    ~Visit() { gate.Leave(); }
    FeedGate& gate;
    const CallbackScope scope{&gate.owner}; // a signal handler of the host's may stop the owner here, or exit
  };

  std::optional<Status> Enter(); // empty: this thread is inside
  void Leave();

  const HostCalls& owner;

  std::mutex lock; // guards what follows, and is held only to enter and to leave
  std::condition_variable changed;
  std::thread::id inside; // of no thread: it is free
  bool isClosed = false;
};

} // namespace orva
