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

// The job runs on a thread of its own, which the unload waits for.
void RunInBackground(std::function<void()> job);

} // namespace orva
