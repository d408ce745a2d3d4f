#include "recording/pool.h"

#include <deque>

namespace orva {
namespace {

// These have no end: the thread that has finished a file may still look at them when the recorders are gone.
static_assert(std::is_trivially_destructible_v<RecorderCallbacks>);
std::optional<RecorderCallbacks> callbacks[ORVA_SHARE_RECORDERS];

std::deque<CAVShareRecorder> MakePool() {
  std::deque<CAVShareRecorder> recorders;
  for (uint32_t number = 0; number < ORVA_SHARE_RECORDERS; ++number)
    recorders.emplace_back(callbacks[number].emplace(number));
  return recorders;
}

std::deque<CAVShareRecorder> pool = MakePool();

} // namespace

CAVShareRecorder* FindRecorder(uint32_t record) { return record < pool.size() ? &pool[record] : nullptr; }

} // namespace orva
