// CAVTimer calls back at an exact rate on a thread of its own. Late ticks are made up for, never dropped. All functions
// are safe from any thread, also inside a tick.
#pragma once

#include "companions/timers/timers.h"
#include "core/api/handle_table.h"
#include "core/api/status.h"
#include "platform/leavable_thread.h"

#include <cstdint>
#include <memory>
#include <mutex>

namespace orva {

class CAVTimer : public HandleObject {
 public:
  // Both times are seconds since the timer started. `time` is the tick's nominal time, and `arrivalTime` the time at
  // which it actually fired.
  using Tick = void (*)(void* timer, double time, double arrivalTime, void* context);

  // The host's ticks may wait for the thread that stops the timer, and are then left behind. Ours use what their owner
  // frees next, so that one stops them in the background.
  enum class Ticks { OfHost, OfLibrary };

  explicit CAVTimer(Ticks ticks = Ticks::OfHost) : ticks(ticks) {}
  ~CAVTimer() { EndTicks(); }
  CAVTimer(const CAVTimer&) = delete;
  CAVTimer& operator=(const CAVTimer&) = delete;

  void Create(uint32_t numerator, uint32_t denominator); // There is one tick every numerator / denominator seconds.
  void SetCallback(Tick tick, void* context);
  Status Start(); // A running timer starts over.
  void Stop();    // This waits for a tick in progress, unless it is called from that tick or the tick is stuck.
  void Destroy();

 private:
  struct DeleteCompanion {
    void operator()(MediaTimer* timer) const { qvmediatimer_delete(timer, longestTick); }
    std::chrono::milliseconds longestTick;
  };
  using Companion = std::unique_ptr<MediaTimer, DeleteCompanion>;

  static void on_process_media_timer(int64_t time, int64_t arrivalTime, void* timer);
  double Period() const { return double(numerator) / denominator; }
  Companion TakeCompanion();
  template <class Action>
  bool ActInOwnTick(Action act);
  void EndTicks();

  const Ticks ticks;
  std::mutex lock; // It guards the members below, and is never held while a tick runs or is waited for.
  Companion companion;
  uint32_t numerator = 0, denominator = 0;
  Tick tick = nullptr;
  void* context = nullptr;
};

} // namespace orva
