// LeavableThread: a thread that its object doesn't have to wait for. It may be held up where nobody can end the wait:
// in a callback of the host, or in a library that can't be interrupted. A stop of the object has three steps:
//
//   isClosed = true; changed.notify_all();    // asks the thread to end, in the object's own way
//   thread.Join();                            // waits for that, but not for ever
//   the object goes                           // a thread that is still running is left behind, and ends by itself
//
// So the work owns all that it uses, for which it usually holds a reference to the object, and calls nobody back once
// it was asked to end. Only where Join waits without limit may the work refer to what it doesn't own.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <span>

namespace orva::platform {

// How long a stop waits for a thread or a callback that the host may hold up. It can't wait for ever: the callback may
// need a lock that the host holds while it calls the stop. A place with another limit says why.
inline constexpr std::chrono::milliseconds Patience{2000};
inline constexpr std::chrono::milliseconds WithoutLimit = std::chrono::hours(24 * 365);

// Copies refer to the same thread, so that an owner can take one under its lock and join it afterwards. Joining and
// asking is safe from any thread.
class LeavableThread {
 public:
  LeavableThread() = default; // none
  // For `name` see NameThread. Throws std::system_error when there is no thread to be had.
  LeavableThread(const char* name, std::function<void()> work);

  explicit operator bool() const { return run != nullptr; }
  bool IsCurrent() const; // the caller is on this thread
  // True: the thread has ended, and what the work held is released. On the thread itself it is false at once.
  bool Join(std::chrono::milliseconds limit = Patience) const;

 private:
  struct Run;
  std::shared_ptr<Run> run; // the thread has a reference, too
};

void JoinAll(std::span<const LeavableThread> threads); // has Patience once for all together

} // namespace orva::platform
