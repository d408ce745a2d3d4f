#include "core/feed/feed_gate.h"

#include <mutex>

namespace orva {
namespace {

std::mutex gatesLock; // It guards the members of all gates and feeders, because a chain may lead through several.

} // namespace

FeedGate::Entry FeedGate::Enter() {
  constexpr std::chrono::seconds LongestWait{10}; // far longer than any frame takes to encode
  thread_local Feeder feeder;
  std::unique_lock guard(gatesLock);
  if (!isClosed && WaitsFor(feeder)) return Entry::WouldWaitForItself;
  feeder.waitsAt = this;
  const bool isFree = changed.wait_for(guard, LongestWait, [&] { return !inside || isClosed; });
  feeder.waitsAt = nullptr;
  if (isClosed) return Entry::Closed;
  if (!isFree) return Entry::WouldWaitForItself;
  inside = &feeder;
  return Entry::Granted;
}

// Follows the wait-for chain. It cannot loop, because the feeder that would close a cycle is refused.
bool FeedGate::WaitsFor(const Feeder& feeder) const {
  for (const FeedGate* gate = this; gate && gate->inside; gate = gate->inside->waitsAt)
    if (gate->inside == &feeder) return true;
  return false;
}

void FeedGate::Leave() {
  const std::lock_guard guard(gatesLock);
  inside = nullptr;
  changed.notify_all();
}

void FeedGate::Close() {
  std::unique_lock guard(gatesLock);
  isClosed = true;
  changed.notify_all();
  changed.wait(guard, [&] { return !inside; });
}

} // namespace orva
