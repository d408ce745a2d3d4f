// Work that goes on after the call that began it, and that a host's exit must not cut off: above all finishing files.
// The unload of the library waits for it, though not for ever: a callback of the host may be in its way.
#pragma once

#include <functional>

namespace orva {

// The order of the LoadStep that waits. A step that begins such work at unload comes before it.
inline constexpr int UnloadWaitOrder = -1000;

// The unload waits while one of these lives.
class UnloadDelay {
 public:
  UnloadDelay();
  ~UnloadDelay();
  UnloadDelay(const UnloadDelay&) = delete;
  UnloadDelay& operator=(const UnloadDelay&) = delete;
};

// Runs the job on a thread of its own, which the unload waits for.
void RunInBackground(std::function<void()> job);

} // namespace orva
