// Callbacks registered by the host, and a way to find out whether this thread is inside one.
#pragma once

#include <mutex>

namespace orva {

// Function and user pointer change together, from any thread and at any time.
template <class Function>
class HostCallback {
 public:
  struct Registration {
    Function function = nullptr;
    void* user = nullptr;
  };

  void Set(Function function, void* user) {
    const std::lock_guard guard(lock);
    registration = {function, user};
  }
  Registration Get() const {
    const std::lock_guard guard(lock);
    return registration;
  }
  bool IsSet() const { return Get().function != nullptr; }

 private:
  mutable std::mutex lock; // guards the registration, never held during a call
  Registration registration;
};

// Lives while this thread calls the host on behalf of `owner`. A stop that the host calls from there must not wait for
// the owner's threads: it may be on one of them.
class CallbackScope {
 public:
  explicit CallbackScope(const void* owner) : owner(owner), outer(innermost) { innermost = this; }
  ~CallbackScope() { innermost = outer; }
  CallbackScope(const CallbackScope&) = delete;
  CallbackScope& operator=(const CallbackScope&) = delete;

  static bool IsInsideAny() { return innermost != nullptr; }
  static bool IsInside(const void* owner) {
    for (const CallbackScope* scope = innermost; scope; scope = scope->outer)
      if (scope->owner == owner) return true;
    return false;
  }

 private:
  static inline thread_local const CallbackScope* innermost = nullptr;
  const void* const owner;
  const CallbackScope* const outer;
};

} // namespace orva
