/*
 * Lists a scope for each stay in a section of code, and lets a stop wait until the scopes of other
 * threads have gone. The waits pass over the caller's own scopes, so a stop from inside the
 * section doesn't wait for itself.
 */
#include "device/activity.h"

#include <algorithm>

namespace orva::device {

Activity::Scope::Scope(Activity& activity) : activity(activity) {
  const std::lock_guard guard(activity.lock);
  isAdmitted = !activity.isClosed;
  activity.scopes.push_back(this);
}

Activity::Scope::~Scope() {
  const std::lock_guard guard(activity.lock);
  std::erase(activity.scopes, this);
  // The waiters have different conditions, so each must wake and look at the list again.
  activity.left.notify_all();
}

void Activity::Close() {
  const std::lock_guard guard(lock);
  isClosed = true;
}

bool Activity::IsInside() const {
  const std::lock_guard guard(lock);
  return std::ranges::any_of(scopes, IsOwn);
}

bool Activity::IsAnotherStuck() const {
  const auto longAgo = std::chrono::steady_clock::now() - Patience;
  const std::lock_guard guard(lock);
  return std::ranges::any_of(scopes, [&](const Scope* scope) { return !IsOwn(scope) && scope->entered < longAgo; });
}

bool Activity::WaitForOthers(std::chrono::milliseconds limit) {
  std::unique_lock guard(lock);
  return left.wait_for(guard, limit, [this] { return std::ranges::all_of(scopes, IsOwn); });
}

void Activity::WaitForEarlier(std::chrono::milliseconds limit) {
  // The moment is fixed once, so threads that keep entering afterwards can't prolong the wait.
  const auto isOwnOrLater = [now = std::chrono::steady_clock::now()](const Scope* scope) {
    return IsOwn(scope) || scope->entered > now;
  };
  std::unique_lock guard(lock);
  left.wait_for(guard, limit, [&] { return std::ranges::all_of(scopes, isOwnOrLater); });
}

} // namespace orva::device
