// CAVLive is the live source of a device. It owns the card, its settings and formats, and the paths that samples take.
//
// The device lock is a member of it, and guards the card, the settings, the formats and the run. Samples never take the
// lock, because they work with a copy that Publish has made.
#pragma once

#include "core/api/status.h"
#include "device/pipeline/sample_paths.h"

namespace orva::device {

class CAVLive : public CAVAlphaBlender {
 public:
  explicit CAVLive(const Consumers& consumers);

  // ---- The device lock guards these functions and members
  Status Create(const std::string& name, uint32_t index, const ViewWindow& view, const SampleRoutes& routes);
  void Destroy();

  void SetFormat(const SignalFormat& newFormat);
  void ClearFormat();
  const SignalFormat& Format() const { return format; }
  void Run(); // This does nothing while a Halt exists.
  // Only Publish makes changes visible to the sample paths and to readers of Setup.
  void Publish();

  std::mutex lock;
  Card card;
  SourceSettings settings;
  BoardEncoder board;

  // ---- These functions may be called from any thread, with or without the device lock
  PathSetup Setup() const;
  bool IsRunning() const { return Setup().run != 0; }
  bool IsOnSampleThread() const { return samples.IsInside(); }
  void WaitForSamplesUnderWay(std::chrono::milliseconds limit) { samples.WaitForEarlier(limit); }
  // This calls `process` with the setup if the source runs.
  template <class Process>
  bool OnSample(Process process) {
    const ThreadGate::Scope scope(samples);
    const PathSetup now = Setup();
    return now.run && process(now);
  }

  VideoPipeline video;
  AudioPath audio;
  std::array<StreamPath, StreamCount> streams;

  // Stopping takes three steps, so that no callback and no stopper ever waits for the other's lock:
  //
  //   Halt halt(live);            no new sample gets in; those under way are waited for, without the device lock
  //   auto guard = halt.Stop();   the device lock is taken and the components stop; change what is to be changed
  //   }                           the lock is released, then the host gets the end-of-stream callbacks
  class Halt {
   public:
    enum Manner { NotifiesHost, Quietly };
    explicit Halt(CAVLive& live, Manner manner = NotifiesHost);
    ~Halt();
    Halt(const Halt&) = delete;
    Halt& operator=(const Halt&) = delete;
    [[nodiscard]] std::unique_lock<std::mutex> Stop();

   private:
    CAVLive& live;
    const Manner manner;
  };

 private:
  // All zeros mean that there is no format, and then nothing is sent to the card.
  void SetVideoFormat(const VideoFormat& signal);
  void SetAudioFormat(const PcmFormat& pcm);
  void ForgetFormat();
  void BeginRun(uint64_t number);

  const Consumers consumers;
  SignalFormat format;
  CaptureFormat captured;
  PcmFormat capturedAudio;
  uint64_t runs = 0, run = 0; // `runs` counts all runs. `run` is the number of the present one, or 0.
  std::shared_ptr<TimeBase> timeBase;
  int halts = 0;

  ThreadGate samples;
  mutable std::mutex setupLock; // It guards `setup`, and is taken after all other locks.
  PathSetup setup;
};

} // namespace orva::device
