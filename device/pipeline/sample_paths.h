// Frames, audio and packets take these paths through a device, on the engine's threads. They never take the device
// lock, because each sample brings along a copy of what it must know. Each path has a lock that only samples take,
// since a sample that is held up in a slow callback can overlap with the first sample of a replacement component.
#pragma once

#include "core/api/status.h"
#include "core/audio/audio_utilities.h"
#include "core/overlay/alpha_blender.h"
#include "core/view/newest_sample.h"
#include "core/view/snapshot_queue.h"
#include "device/hardware/capture_format.h"
#include "device/host_callbacks.h"

namespace orva::device {

class Attachments;
class CloneList;
class RecordChannels;

// A TimeBase leads from the engine's times to the media clock. All samples of a run have the same, so that audio and
// picture stay together.
class TimeBase {
 public:
  // Returns the time on the media clock if the configuration asks for that. The first sample of the run fixes the base.
  double Stamp(double time);

 private:
  std::once_flag taken;
  double base = 0;
};

struct PathSetup {
  uint64_t run = 0; // number of the run, from 1; 0 while the source doesn't run
  std::shared_ptr<TimeBase> timeBase;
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

// VideoPipeline does all work on a frame in one pass, and in place on the engine's buffer.
class VideoPipeline {
 public:
  VideoPipeline(const Consumers& consumers, CAVAlphaBlender& overlay);

  bool Process(const PathSetup& setup, const EngineSample& sample); // true: the frame is shown

  Status RequestSnapshot(SnapshotJob request);

  NewestSample newest;
  SnapshotQueue snapshots;

 private:
  void InterleaveFields(const SourceFrame& frame);
  void Blend(uint32_t stage, const SourceFrame& frame);
  void PassStage(uint32_t stage, const SourceFrame& frame);
  void TakeSnapshots(uint64_t ofRun, const SourceFrame& frame);
  bool Distribute(const PathSetup& setup, const SourceFrame& frame, Steering steering);

  const Consumers consumers;
  CAVAlphaBlender& overlay;

  std::mutex passLock;     // It guards the members below.
  uint64_t run = 0;        // of the latest frame
  uint32_t frameCount = 0; // frames since the run began
  WorkBuffer conversionBuffer;
};

class AudioPath {
 public:
  explicit AudioPath(const Consumers& consumers) : consumers(consumers) {}

  bool Process(const PathSetup& setup, EngineSample block, bool isFromSoundCard); // true: the block is played

  NewestSample newest;

 private:
  bool CutIntoBlocks(const PathSetup& setup, const EngineSample& input);
  bool Distribute(const PathSetup& setup, EngineSample block);

  const Consumers consumers;

  std::mutex passLock; // It guards the members below.
  uint64_t run = 0;    // of the latest block
  NoiseRemover noiseRemover;
  // `full` stays intact until the next block is complete, because it is the newest block that hosts can fetch.
  std::vector<uint8_t> filling, full;
  double fillingTime = 0;
};

// A StreamPath takes the packets of one stream of the card's own encoder.
class StreamPath {
 public:
  StreamPath(const Consumers& consumers, uint32_t stream) : consumers(consumers), stream(stream) {}

  bool Process(const PathSetup& setup, EngineSample sample); // false: the host has claimed the packet

 private:
  void Assemble(const PathSetup& setup, const EngineSample& piece);
  bool Distribute(const PathSetup& setup, const EngineSample& sample);

  const Consumers consumers;
  const uint32_t stream;

  std::mutex passLock;       // It guards the members below.
  uint64_t run = 0;          // of the latest packet
  std::vector<uint8_t> unit; // access unit that is being gathered
  double unitTime = 0;
  bool isUnitTooLong = false;
};

} // namespace orva::device
