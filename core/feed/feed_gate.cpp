/*
 * Serialises feeders: Enter claims the gate by putting the thread's id in `inside`, and Leave and
 * Close wake the waiters on one condition variable to look again.
 */
#include "core/feed/feed_gate.h"

namespace orva {

std::optional<Status> FeedGate::Enter() {
  constexpr std::chrono::seconds LongestWait{10}; // far longer than any frame takes to encode
  const std::thread::id self = std::this_thread::get_id();
  const std::chrono::milliseconds limit = CallbackScope::IsInsideAny() ? Patience : LongestWait;
  std::unique_lock guard(lock);
  const auto isFree = [&] { return inside == std::thread::id() || isClosed; };
  // A thread that is already inside is refused without a wait. Once the gate is closed, the next
  // line reports success instead.
  const bool waitsForItself = (inside == self && !isClosed) || !changed.wait_for(guard, limit, isFree);
  if (isClosed) return status::Success;
  if (!waitsForItself) return inside = self, std::nullopt;
  guard.unlock();
  return Fail(status::WrongState, "fed from a callback that this feed is waiting for");
}

void FeedGate::Leave() {
  const std::lock_guard guard(lock);
  inside = {};
  // Feeders and Close wait on the same variable, so waking a single waiter could miss the one that
  // can go on.
  changed.notify_all();
}

void FeedGate::Close() {
  std::unique_lock guard(lock);
  isClosed = true;
  changed.notify_all();
  // Would never return on the thread that is inside.
  changed.wait(guard, [&] { return inside == std::thread::id(); });
}

} // namespace orva
