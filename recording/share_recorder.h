// Buffer recording: 64 recorders that the host feeds with its own video and audio, alone or in synchronized groups.
//
//   CAVShareRecorder   one of the pool: properties, callbacks, overlays, and the start and stop of its recordings
//   Recording          one recording. The host's feeding threads come in through VideoInput and AudioInput, get their
//                      times from the Timeline and leave their packets to a worker or a timer, or encode them
//                      themselves; VideoTrack and AudioTrack encode, RecordOutput writes, VideoPreview and
//                      PreviewOutput show
//   CAVSyncRecorder    a group of recorders and record channels of devices
//
// Every call may come from any thread of the host, also from inside a callback. The recorder's lock is held only to
// read or change its own members: never while a recording is opened, fed or finished, and never while the host is
// called.
#pragma once

#include "core/runtime/services.h"
#include "platform/display_hdr.h"
#include "core/api/deferred_stop.h"
#include "include/orva/recording.h"
#include "core/feed/feed.h"

namespace orva {

class CAVShareRecorder : public CAVAlphaBlender {
 public:
  explicit CAVShareRecorder(uint32_t record);

  // ---- Recordings; the results are status codes
  uint32_t StartRecord(uint32_t flags, const RecordTarget& target, std::shared_ptr<Recording>* begun = nullptr);
  uint32_t StartFailsafeRecord(CAVShareRecorder& followed, const RecordTarget& target);
  uint32_t StopRecord(bool noWait, uint32_t milliseconds);
  // For a group: leaves any other recording than `record` running. Gives the wait for its file, if it has one of its
  // own.
  std::shared_ptr<FileClose> StopMemberRecord(const std::shared_ptr<Recording>& record);
  void ArmRecord(uint64_t time);
  void PauseRecord(uint64_t time);
  void ResumeRecord(uint64_t time);
  void SegmentRecord();
  bool IsAtRest();                            // neither recording nor on its way to a stop
  bool IsStartedByHost() const;               // and not by a group
  std::shared_ptr<Recording> Current() const; // null while stopped

  // ---- Input; the results are status codes. A PCM format of null is the recording's own.
  using Bytes = std::span<const uint8_t>;
  uint32_t SetVideoUncompressionBuffer(Eye eye, const FedFrame& fed, bool makeKeyFrame, double time);
  uint32_t SetVideoStereoUncompressionBuffer(const FedFrame& bothEyes, StereoLayout layout);
  uint32_t CommitVideo3DUncompressionBuffer(const StereoCommit& commit);
  uint32_t SetVideoCompressionBuffer(Bytes packet, bool isKeyFrame, double time);
  uint32_t SetAudioUncompressionBuffer(const PcmFormat* format, Bytes pcm, double time);
  uint32_t SetAudioMixingUncompressionBuffer(uint32_t track, uint32_t input, const PcmFormat* format, Bytes pcm);
  uint32_t MixAudioUncompressionBuffer(uint32_t track, bool keepInSync, double time);
  uint32_t SetAudioCompressionBuffer(uint32_t track, Bytes packet, double time);
  void SetMetadataHeader(const MetadataHeader& header, bool isWide);
  uint32_t SetMetadataDataBuffer(Bytes data, uint32_t type, double time);

  // Status codes; the request's kind is the method's to set.
  uint32_t SnapshotBmp(const SnapshotJob& job) { return Snapshot(SnapshotKind::Bitmap, job); }
  uint32_t SnapshotJpg(const SnapshotJob& job) { return Snapshot(SnapshotKind::Photo, job); }

  // ---- Properties
  struct Hdr {
    uint32_t value = 0;
    bool isDisplayOn = false, isDisplaySupported = false;
  };

  uint32_t SetVideoProperty(const VideoProperties& properties); // Keep in the encoder's settings leaves a value
  VideoProperties GetVideoProperty() const;
  uint32_t SetVideoDynamicProperty(uint32_t mode, uint32_t quality, uint32_t bitRate, uint32_t gop);
  uint32_t SetVideoHDR(uint32_t value, bool switchesDisplay, void* device);
  Hdr GetVideoHDR() const;
  uint32_t SetAudioMxProperty(AudioProperties properties); // Keep leaves the encoder's format or bit rate
  AudioProperties GetAudioMxProperty() const;
  void SetAudioVolume(int32_t volume);
  int32_t GetAudioVolume() const;

  RecorderCallbacks callbacks;
  std::atomic<uint32_t> soundRenderer = 0, noiseRemoval = 0;

 private:
  using Ending = std::shared_future<std::shared_ptr<FileClose>>;

  RecordSettings SettingsFor(uint32_t flags) const;
  uint32_t Begin(const RecordSettings& settings, const RecordTarget& target, std::shared_ptr<Recording>* begun);
  std::optional<Ending> Replace(std::shared_ptr<Recording> next, bool isByHost);
  std::optional<Ending> EndCurrent();
  bool WaitForEndings(std::chrono::milliseconds limitInCallback);
  std::shared_ptr<CAVFileWriter> LendWriter();
  std::shared_ptr<Recording> CurrentWithVideo() const;
  uint32_t Snapshot(SnapshotKind kind, SnapshotJob job);
  void ApplyVolume();
  void ForgetHdr();
  void RestoreDisplayHdr();

  SnapshotQueue snapshots;

  mutable std::mutex lock;    // guards what follows
  CAVEncoder encoderSettings; // keeps them by the encoder's rules; every recording has an encoder of its own
  FrameFormat frameFormat;
  ViewWindow window;
  AudioProperties audio;
  Volume volume;
  uint32_t hdrValue = 0;
  ColorMetadata hdrMetadata = {};
  DisplayHdrStatus* displayBeforeHdr = nullptr;
  // A writer outlives its recording: files that it has handed off may still be being finished.
  std::vector<std::unique_ptr<CAVFileWriter>> idleWriters;
  std::shared_ptr<Recording> current;
  bool isStartedByHost = false; // the recorder then holds the library's services

  DeferredStops endings;
};

} // namespace orva
