#include "core/api/thread_gate.h"

#include <utility>

namespace orva {

ThreadGate::Scope::Scope(ThreadGate& gate) : gate(gate) {
  const std::lock_guard guard(gate.lock);
  isAdmitted = !gate.isClosed;
  next = std::exchange(gate.first, this);
}

ThreadGate::Scope::~Scope() {
  const std::lock_guard guard(gate.lock);
  const Scope** link = &gate.first;
  while (*link != this) link = &(*link)->next;
  *link = next;
  gate.left.notify_all();
}

template <class Predicate>
bool ThreadGate::HasScope(Predicate predicate) const {
  for (const Scope* scope = first; scope; scope = scope->next)
    if (predicate(*scope)) return true;
  return false;
}

void ThreadGate::Close() {
  const std::lock_guard guard(lock);
  isClosed = true;
}

bool ThreadGate::IsInside() const {
  const std::lock_guard guard(lock);
  return HasScope([](const Scope& scope) { return scope.IsOwn(); });
}

bool ThreadGate::IsAnotherStuck() const {
  const auto longAgo = std::chrono::steady_clock::now() - Patience;
  const std::lock_guard guard(lock);
  return HasScope([&](const Scope& scope) { return !scope.IsOwn() && scope.entered < longAgo; });
}

bool ThreadGate::WaitForOthers(std::chrono::milliseconds limit) {
  std::unique_lock guard(lock);
  return left.wait_for(guard, limit, [this] { return !HasScope([](const Scope& scope) { return !scope.IsOwn(); }); });
}

void ThreadGate::WaitForEarlier(std::chrono::milliseconds limit) {
  const auto isEarlier = [now = std::chrono::steady_clock::now()](const Scope& scope) {
    return !scope.IsOwn() && scope.entered <= now;
  };
  std::unique_lock guard(lock);
  left.wait_for(guard, limit, [&] { return !HasScope(isEarlier); });
}

} // namespace orva
