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

// The work runs on another thread, and the unload waits for it. When the process has no thread to spare, the result is
// false: the work then runs once other such work has ended, at the latest during the unload. `saveFiles` finishes the
// files alone, at the exit, if the work still waits for a callback that can't return any more.
bool RunInBackground(std::function<void()> work, std::function<void()> saveFiles = nullptr);

} // namespace orva
