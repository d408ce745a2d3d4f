// These clocks tell the times of samples in seconds since the run began.
#pragma once

#include "engine/capture/capture_output.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace orva {

class RunClock {
 public:
  double Now() const { return At(CaptureClock::now()); }
  double At(CaptureClock::time_point time) const { return std::chrono::duration<double>(time - start).count(); }
  bool SleepUntil(StopSignal& stop, double time) const { return stop.SleepUntil(start + Span(time)); }
  void Set(double time) { start = CaptureClock::now() - Span(time); }

 private:
  static CaptureClock::duration Span(double seconds) {
    return std::chrono::duration_cast<CaptureClock::duration>(std::chrono::duration<double>(seconds));
  }
  CaptureClock::time_point start = CaptureClock::now();
};

// A SampleGrid paces sources that generate their own samples: one per slot of an even time grid. A consumer that was
// delayed gets the last `kept` slots late, as from a card's buffers; earlier ones are dropped.
class SampleGrid {
 public:
  SampleGrid(double samplesPerSecond, uint64_t kept) : rate(samplesPerSecond), kept(kept) {}

  struct Slot {
    uint64_t number = 0, lostBefore = 0;
    double time = 0;
  };
  // Waits for the next slot. Returns false when the run was stopped.
  bool Wait(StopSignal& stop, Slot* slot) {
    const uint64_t current = uint64_t(std::max(0.0, clock.Now() * rate));
    const uint64_t number = std::max(next, current - std::min(current, kept));
    *slot = {number, number - next, double(number) / rate};
    next = number + 1;
    return clock.SleepUntil(stop, slot->time);
  }
  // Returns the next slot at once; the grid goes on from it.
  Slot Take() {
    const Slot slot = {next, 0, NextTime()};
    clock.Set(slot.time);
    ++next;
    return slot;
  }
  double NextTime() const { return double(next) / rate; }

 private:
  const double rate;
  const uint64_t kept;
  RunClock clock;
  uint64_t next = 0;
};

// This clock gives devices that have a clock of their own evenly spaced times that follow the machine's clock. Arrival
// times jitter, and the device's rate is never quite the one it claims; a small part of each difference is enough to
// stay together for weeks. Times always rise.
class FollowingClock {
 public:
  // `arrival` is when the sample's first instant was, by the machine's clock.
  double Stamp(double arrival, double duration) {
    const double difference = arrival - expected;
    const bool isAfterGap = !isRunning || difference > Gap;
    const double time = isAfterGap ? std::max(arrival, 0.0) : expected + std::max(difference * Share, -duration / 2);
    isRunning = true;
    expected = time + duration;
    return time;
  }

 private:
  static constexpr double Gap = 0.25, Share = 0.02;
  bool isRunning = false;
  double expected = 0;
};

} // namespace orva
