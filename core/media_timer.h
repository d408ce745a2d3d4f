// CAVTimer: calls back at an exact rate on a thread of its own. Late ticks are made up, never dropped.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

namespace orva {

class CAVTimer {
 public:
  // Seconds since the start of the timer: this tick's place in the raster, and the time at which it really came.
  using Tick = void (*)(void* timer, double time, double secondTime, void* context);

  CAVTimer();
  virtual ~CAVTimer();
  CAVTimer(const CAVTimer&) = delete;
  CAVTimer& operator=(const CAVTimer&) = delete;

  uint32_t Create(uint32_t numerator, uint32_t denominator); // denominator / numerator ticks a second
  void SetCallback(Tick tick, void* context);
  uint32_t Start();
  uint32_t Stop(); // waits for a tick in flight, unless called from it
  uint32_t Destroy();
  double Period() const { return period; }

 private:
  class Clockwork;
  std::unique_ptr<Clockwork> clockwork;
  double period = 0;
  uint32_t numerator = 0, denominator = 0;
  // Function and context change together, also while the timer runs.
  struct Registration {
    Tick tick = nullptr;
    void* context = nullptr;
  };
  class Slot {
   public:
    void store(Registration value) {
      const std::lock_guard guard(lock);
      registration = value;
    }
    Registration load() {
      const std::lock_guard guard(lock);
      return registration;
    }

   private:
    std::mutex lock;
    Registration registration;
  };
  Slot registration;
};

} // namespace orva
