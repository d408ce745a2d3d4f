// Some work continues after the call that started it, and must survive the host's exit, above all finishing files.
// Unloading the library waits for it, with a time limit, because a host callback may be blocking it.
#pragma once

#include <functional>

namespace orva {

// This is the order of the LoadStep that waits. A step that begins such work at unload must come before it.
inline constexpr int UnloadWaitOrder = -1000;

// The unload waits while an UnloadDelay exists.
class UnloadDelay {
 public:
  UnloadDelay();
  ~UnloadDelay();
  UnloadDelay(const UnloadDelay&) = delete;
  UnloadDelay& operator=(const UnloadDelay&) = delete;
};

// A call of the host's holds a HostWork while it uses data that a library frees at the exit. The unload waits for it,
// too. Other threads may go on calling while one exits: for them the constructor throws std::runtime_error then.
class HostWork {
 public:
  HostWork();

 private:
  const UnloadDelay delay;
};

// The job runs on a thread of its own, which the unload waits for.
void RunInBackground(std::function<void()> job);

} // namespace orva
