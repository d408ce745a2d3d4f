// The library calls the host only through these classes. An object keeps its registrations in a class derived from
// HostCaller, whose template arguments are those with which every callback of that object begins:
//
//   struct SessionCallbacks : HostCaller<void*, uint32_t> { // server handle and session number
//     using HostCaller::HostCaller;
//     HostCallback<ORVA_SOME_CALLBACK> video;
//   };
//   callbacks.Call(callbacks.video, time, data, length);    // video(server, session, time, data, length, user)
//
// Hold no lock that an export takes while you call, because a callback may call any export.
#pragma once

#include "core/api/thread_gate.h"
#include "core/runtime/host_access.h"
#include "platform/time_until.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <mutex>
#include <tuple>

namespace orva {

// The function and the user pointer change together, from any thread and at any time.
template <class Function>
class HostCallback {
 public:
  struct Registration {
    Function function = nullptr;
    void* user = nullptr;
  };

  void Set(Function function, void* user) {
    HostAccess::Expect(function);
    const std::lock_guard guard(lock);
    registration = {function, user};
  }
  Registration Get() const {
    const std::lock_guard guard(lock);
    return registration;
  }
  bool IsSet() const { return Get().function != nullptr; }

 private:
  mutable std::mutex lock; // It guards `registration`, and is never held during a call.
  Registration registration;
};

// A CallbackScope exists while this thread calls the host on behalf of `owner`, or is fed by it. A stop that the host
// calls from there, or from a signal handler that interrupts it, must not wait for the owner's threads, because it may
// be on one of them.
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

// The one way in which a call of the host's waits for work of the library. That work may be in a callback which needs
// the calling thread: it wants a lock that this one holds, or the main loop that it runs. So the wait ends in one of
// these cases. In the last two the result is false, and the work goes on:
// - `isDone` returns true; it waits for the time that it is given;
// - the limit is over;
// - a callback holds the work up, which HostCalls::IsStuck says.
template <class IsDone, class IsHeldUp>
bool WaitUnlessHeldUp(IsDone isDone, IsHeldUp isHeldUp, std::chrono::milliseconds limit = WithoutLimit) {
  constexpr std::chrono::milliseconds Step{100};
  const auto end = std::chrono::steady_clock::now() + limit;
  while (!isDone(std::min(platform::TimeUntil(end), Step)))
    if (std::chrono::steady_clock::now() >= end || isHeldUp()) return false;
  return true;
}

// HostCalls knows the callbacks of one object that are in progress. All functions are safe from any thread.
class HostCalls {
 public:
  bool IsCallingOnThisThread() const { return CallbackScope::IsInside(this); }
  // On another thread a callback, or the log's receiver, has not returned for Patience.
  bool IsStuck() const { return calls.IsAnotherStuck() || IsLogReceiverStuck(); }

  // Runs a stop of the object in the background, and waits for it, but not inside one of its callbacks. `stop` must own
  // a reference to the object. Here and in Destroy, a caller that waits gets the exceptions of the work.
  void RunStop(const std::function<void()>& stop) const;
  // This ends the object for a destroy. `teardown` stops its threads and must own a reference to it.
  // - Normally it is awaited, and may still call the host. Then callbacks are refused, and those in progress are
  // awaited.
  // - Inside a callback of this object, or with `isOnOwnThread`, callbacks are refused from now on, and `teardown` runs
  //   once those in progress have returned.
  void Destroy(const std::function<void()>& teardown, bool isOnOwnThread = false);
  void WaitForCallbacks(); // This waits for callbacks on other threads, and gives up when one is stuck.

  mutable ThreadGate calls;
};

template <class... Prefix>
class HostCaller : public HostCalls {
 public:
  explicit HostCaller(Prefix... prefix) : prefix(prefix...) {}

  // The result is that of the callback, and 0 when the callback has none or was not called.
  template <class Function, class... Arguments>
  uint32_t Call(const HostCallback<Function>& callback, Arguments... arguments) const {
    return Invoke(IfClosed::Skip, callback, arguments...);
  }
  // Callbacks that report a finished file may come after the object is destroyed.
  template <class Function, class... Arguments>
  void CallEvenWhenClosed(const HostCallback<Function>& callback, Arguments... arguments) const {
    Invoke(IfClosed::Call, callback, arguments...);
  }

 private:
  enum class IfClosed { Skip, Call };

  template <class Function, class... Arguments>
  uint32_t Invoke(IfClosed ifClosed, const HostCallback<Function>& callback, Arguments... arguments) const {
    const auto registration = callback.Get();
    if (!registration.function) return 0;
    const HostAccess access(registration.function);
    if (!access) return 0;
    const ThreadGate::Scope admitted(calls);
    if (!admitted && ifClosed == IfClosed::Skip) return 0;
    const CallbackScope scope(static_cast<const HostCalls*>(this));
    const auto call = [&](Prefix... head) { return registration.function(head..., arguments..., registration.user); };
    const auto callWithPrefix = [&] { return std::apply(call, prefix); };
    if constexpr (std::is_void_v<decltype(callWithPrefix())>) {
      access.Run(callWithPrefix);
      return 0;
    } else {
      return uint32_t(access.Run(callWithPrefix));
    }
  }

  const std::tuple<Prefix...> prefix;
};

} // namespace orva
