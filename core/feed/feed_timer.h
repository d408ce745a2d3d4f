// A FeedTimer is a media timer that paces the video or the audio of a feed, and stamps its ticks.
#pragma once

#include "core/feed/feed_parts.h"
#include "core/runtime/media_timer.h"

#include <functional>

namespace orva {

class FeedTimer {
 public:
  using Tick = std::function<void(double time, double arrivalTime)>;

  explicit FeedTimer(const Stamper& stamper) : stamper(stamper) {}

  // A tick comes every numerator / denominator seconds.
  bool Start(uint32_t numerator, uint32_t denominator, Tick tick);
  void Stop();                                           // waits for a tick in flight
  int64_t Jitter() const { return int64_t(period / 5); } // Input that is late by this much still belongs to its tick.

  // Any thread calls this, with every input that is there for the ticks. The ticks go on from the time of the first.
  void NoteInput(const Stamp& stamp, int64_t duration);
  // Call this in the tick of that time until it is empty. The ticks of a pause get no time and leave no gap. A pause
  // rarely lasts for a whole number of ticks, so that behind it one may get two times or none: nothing adds up. The
  // host is told times from 0.
  std::optional<Stamp> StampTick(double time);
  // This does so after the stop, as long as there is input. Of the ticks that are left, it takes the latest ones.
  std::optional<Stamp> StampRest(uint64_t most = UINT64_MAX);

 private:
  Stamp NextStamp(); // under the lock
  static void OnTick(void* timer, double time, double arrivalTime, void* self);

  const Stamper& stamper;
  Tick tick;
  double period = 0; // 100 ns

  std::mutex lock; // guards what follows
  std::optional<uint64_t> origin;
  uint64_t inputEnd = 0;
  std::optional<double> firstDue; // of the first tick that got a time, in ticks of 100 ns
  uint64_t stampedTicks = 0;
  uint32_t section = 1;
  bool wasPaused = false;

  CAVTimer timer{CAVTimer::Ticks::OfLibrary};
};

} // namespace orva
