// The paths that frames, audio and packets take through a device, on the engine's threads. They never take the device
// lock: each sample brings along a copy of what it must know. Each path has a lock that only samples take, because a
// sample held up in a slow callback can overlap with the first sample of a replacement component.
#pragma once

#include "core/api/status.h"
#include "core/overlay/alpha_blender.h"
#include "core/view/newest_sample.h"
#include "core/view/snapshot_queue.h"
#include "device/hardware/capture_format.h"
#include "device/host_callbacks.h"

namespace orva::device {

class Attachments;
class CloneList;
class RecordChannels;

struct PathSetup {
  uint64_t run = 0; // counts from 1; 0 while the source doesn't run
  Hardware parts;
  SourceSettings settings;
  SignalFormat format; // video as detected, audio as it arrives
  CaptureFormat captured;
  uint32_t audioBlockBytes = 0;
};

struct Consumers {
  HostCallbacks& host;
  Attachments& attachments;
  RecordChannels& records;
  CloneList& clones;
};

// Moves the engine's times to the media clock when the configuration asks for that.
class SampleClock {
 public:
  bool Follow(uint64_t sampleRun, double time); // true for the first sample of a run
  double Stamp(double time) const;

 private:
  uint64_t run = 0;
  double timeBase = 0;
};

// All work on a frame, in one pass and in place on the engine's buffer.
class VideoPipeline {
 public:
  VideoPipeline(const Consumers& consumers, CAVAlphaBlender& overlay);

  bool Process(const PathSetup& setup, const EngineSample& sample); // true: to be shown

  Status RequestSnapshot(SnapshotJob request);
  void CancelSnapshots() { snapshots.Clear(); }

  NewestSample newest;

 private:
  void ReweaveFields(const SourceFrame& frame);
  void Blend(uint32_t stage, const SourceFrame& frame);
  void PassStage(uint32_t stage, const SourceFrame& frame);
  void TakeSnapshots(const SourceFrame& frame);
  bool Distribute(uint64_t run, const SourceFrame& frame, Steering steering);

  const Consumers consumers;
  CAVAlphaBlender& overlay;
  SnapshotQueue snapshots;

  std::mutex passLock; // guards the rest
  SampleClock clock;
  uint32_t frameCount = 0; // in this run
  WorkBuffer conversionBuffer;
};

class AudioPath {
 public:
  explicit AudioPath(const Consumers& consumers) : consumers(consumers) {}

  bool Process(const PathSetup& setup, EngineSample block, bool isFromSoundCard); // true: to be played

  NewestSample newest;

 private:
  bool Rechunk(const PathSetup& setup, const EngineSample& input);
  bool Distribute(const PathSetup& setup, const EngineSample& block);

  const Consumers consumers;

  std::mutex passLock; // guards the rest
  SampleClock clock;
  NoiseRemover noiseRemover;
  std::vector<uint8_t> filling, full; // the last full block stays intact: it is the newest one
  double fillingTime = 0;
};

// One stream of the card's own encoder.
class StreamPath {
 public:
  StreamPath(const Consumers& consumers, uint32_t stream) : consumers(consumers), stream(stream) {}

  bool Process(const PathSetup& setup, EngineSample sample); // false: the host has claimed it

 private:
  void Assemble(const PathSetup& setup, const EngineSample& piece);
  bool Distribute(const PathSetup& setup, const EngineSample& sample);

  const Consumers consumers;
  const uint32_t stream;

  std::mutex passLock; // guards the rest
  SampleClock clock;
  std::vector<uint8_t> unit; // the access unit that is being gathered
  double unitTime = 0;
  bool isUnitTooLong = false;
};

} // namespace orva::device
