// A FeedTimer is a media timer that paces the video or the audio of a feed, and stamps its ticks.
#pragma once

#include "core/feed/feed_parts.h"
#include "core/runtime/media_timer.h"

#include <functional>

namespace orva {

class FeedTimer {
 public:
  using Tick = std::function<void(double time, double arrivalTime)>;

  // A tick comes every numerator / denominator seconds. The host is told times from 0, or by its own clock, which the
  // other medium has where that is fed without a timer.
  FeedTimer(const Stamper& stamper, uint32_t numerator, uint32_t denominator, bool hasHostTimes);
  bool Start(Tick tick);
  void Stop();                                                 // waits for a tick in flight
  int64_t MostLateness() const { return int64_t(period / 5); } // of input that still belongs to its tick

  // Call this for every input that is to be taken on a tick, from any thread. The ticks begin at the time of the first.
  void NoteInput(const Stamp& stamp, int64_t duration);
  // Call this on each tick until the result is empty. The ticks of a pause get no time, and leave no gap. A pause
  // rarely lasts for a whole number of ticks. So a tick behind it may get two times or none, which keeps the ticks in
  // step with the clock. Those that were due before the first one, but come late on a busy machine, get none. When the
  // tick came, the input that is kept began at `oldest`. Ticks don't wait for what lies before, unless that is gone
  // only because they are late.
  std::optional<Stamp> StampTick(double time, double lateness, uint64_t oldest = 0);
  // Call this after the stop until the result is empty. It stamps the ticks that are still due for the input, but only
  // the latest `most` of them.
  std::optional<Stamp> StampRest(uint64_t most = UINT64_MAX);

 private:
  Stamp NextStamp(); // under the lock
  static void OnTick(void* timer, double time, double arrivalTime, void* self);

  const Stamper& stamper;
  const uint32_t numerator, denominator;
  const double period; // 100 ns
  const bool hasHostTimes;
  Tick tick;

  std::mutex lock;            // guards what follows
  std::optional<Stamp> first; // of the ticks
  uint64_t inputEnd = 0;
  std::optional<double> firstDue; // of the first tick that got a time, in ticks of 100 ns
  uint64_t stampedTicks = 0;

  CAVTimer timer{CAVTimer::Ticks::OfLibrary};
};

} // namespace orva
