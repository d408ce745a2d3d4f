// A CaptureOutput is one output of a capture component: a thread of its own reads samples and calls the library back.
#pragma once

#include "engine/api/capture.h"
#include "engine/sample_buffers.h"

#include <chrono>
#include <functional>
#include <memory>

namespace orva {

using CaptureClock = std::chrono::steady_clock;

struct CapturedSample {
  double time = 0; // seconds since the run began
  uint8_t* data = nullptr;
  uint32_t length = 0;
  uint32_t flags = 0;
};

// Ends the waits of a source when its output is stopped.
class StopSignal {
 public:
  virtual ~StopSignal() = default;
  virtual bool SleepUntil(CaptureClock::time_point time) = 0; // false: stopped
  bool Sleep(CaptureClock::duration duration) { return SleepUntil(CaptureClock::now() + duration); }
};

// A SampleSource brings the samples of one run. All calls come from the output's thread.
class SampleSource {
 public:
  virtual ~SampleSource() = default;
  // Waits for the next sample, but not for long. Returns false when none came.
  virtual bool Read(StopSignal& stop, CapturedSample* sample) = 0;
  virtual void Close() {} // the run has ended: releases the device, but keeps its buffers
};

// All calls are safe from any thread, also from inside the callback.
class CaptureOutput {
 public:
  // A Feed is a source, and what shows or plays the samples that the callback lets through.
  struct Feed {
    std::shared_ptr<SampleSource> source;
    std::function<void(const CapturedSample&)> consume = nullptr;
  };
  using FeedMaker = std::function<Feed()>;

  CaptureOutput(const char* threadName, const CapturePin& pin);
  ~CaptureOutput() { Close(); }

  // The maker is called under the output's lock, so that a run always has the latest format.
  void Run(const FeedMaker& makeFeed);     // changes nothing while it runs
  void Restart(const FeedMaker& makeFeed); // changes nothing while it doesn't
  // No callback starts after these return. A running callback is awaited with Patience, and not at all when it is the
  // caller. It then ends on its own; a later run waits for that.
  void Stop();
  void Close(); // permanently

 private:
  class Deliverer;
  const std::shared_ptr<Deliverer> deliverer; // shared with a thread that ends after the output
};

} // namespace orva
