// RecordTimer: a media timer that paces one kind of a recording's inputs, and the times of its ticks in that record.
#pragma once

#include "core/runtime/media_timer.h"
#include "recording/timeline.h"

#include <functional>

namespace orva {

class RecordTimer {
 public:
  using Tick = std::function<void(double time, double arrivalTime)>;

  explicit RecordTimer(const Timeline& timeline) : timeline(timeline) {}

  // One tick every numerator / denominator seconds.
  bool Start(uint32_t numerator, uint32_t denominator, Tick tick);
  void Stop(); // waits for a tick in flight
  int64_t Period() const { return int64_t(period); }

  // From any thread, with every input that is there for the ticks. The ticks go on from the time of the first.
  void NoteInput(const Stamp& stamp);
  // Once in a tick. The ticks of a pause get no time and leave no gap; the host is told times from 0.
  std::optional<Stamp> StampTick();

 private:
  static void OnTick(void* timer, double time, double arrivalTime, void* self);

  const Timeline& timeline;
  Tick tick;
  double period = 0; // 100 ns

  std::mutex lock; // guards what follows
  std::optional<uint64_t> origin;
  uint64_t stampedTicks = 0;
  uint32_t stretch = 1;

  CAVTimer timer;
};

} // namespace orva
