// Buffer recording: 64 recorders that the host feeds with its own pictures and sound, alone or in synchronized groups.
//
//   CAVShareRecorder   one of the pool: properties, callbacks, overlays, and the start and stop of its records
//   Recording          one record. The host's feeding threads come in through VideoInput and SoundInput, get their
//                      times from the TimeLine and leave their samples to a worker or a timer, or encode them
//                      themselves; VideoTrack and SoundTrack encode, RecordOutput writes, VideoPreview and
//                      PreviewOutput show
//   CAVSyncRecorder    a group of recorders and record channels of devices
//
// Every call may come from any thread of the host, also from inside a callback. The recorder's lock is held only to
// read or change its own members: never while a record is opened, fed or finished, and never while the host is called.
#pragma once

#include "core/services.h"
#include "platform/display_hdr.h"
#include "recording/endings.h"
#include "recording/recording.h"

namespace orva {

class CAVShareRecorder : public CAVAlphaBlender {
 public:
  explicit CAVShareRecorder(uint32_t record);

  // ---- Records; the results are status codes
  uint32_t StartRecord(uint32_t flags, const RecordTarget& target, std::shared_ptr<Recording>* begun = nullptr);
  uint32_t StartFailsafeRecord(CAVShareRecorder& followed, const RecordTarget& target);
  uint32_t StopRecord(bool noWait, uint32_t milliseconds);
  // For a group: leaves any other record than `record` running. Gives the wait for its file, if it has one of its own.
  std::shared_ptr<FileClose> StopMemberRecord(const std::shared_ptr<Recording>& record);
  void ArmRecord(uint64_t time);
  void PauseRecord(uint64_t time);
  void ResumeRecord(uint64_t time);
  void SegmentRecord();
  bool IsAtRest();                            // neither recording nor on its way to a stop
  bool IsStartedByHost() const;               // and not by a group
  std::shared_ptr<Recording> Current() const; // null while stopped

  // ---- Input; the results are status codes. A PCM format of null is the record's own.
  using Bytes = std::span<const uint8_t>;
  uint32_t SetVideoUncompressionBuffer(Eye eye, const FedPicture& fed, bool makeKeyFrame, double time);
  uint32_t SetVideoStereoUncompressionBuffer(const FedPicture& bothEyes, StereoLayout layout);
  uint32_t CommitVideo3DUncompressionBuffer(const StereoCommit& commit);
  uint32_t SetVideoCompressionBuffer(Bytes sample, bool isKeyFrame, double time);
  uint32_t SetAudioUncompressionBuffer(const PcmFormat* format, Bytes pcm, double time);
  uint32_t SetAudioMixingUncompressionBuffer(uint32_t track, uint32_t input, const PcmFormat* format, Bytes pcm);
  uint32_t MixAudioUncompressionBuffer(uint32_t track, bool keepInStep, double time);
  uint32_t SetAudioCompressionBuffer(uint32_t track, Bytes sample, double time);
  void SetMetadataHeader(const MetadataHeader& header, bool isWide);
  uint32_t SetMetadataDataBuffer(Bytes data, uint32_t type, double time);

  // Status codes; the order's kind is the method's to set.
  uint32_t SnapshotBmp(const SnapshotOrder& order) { return Snapshot(SnapshotKind::Bitmap, order); }
  uint32_t SnapshotJpg(const SnapshotOrder& order) { return Snapshot(SnapshotKind::Photo, order); }
  void RegisterSnapshotStreamCallback(ORVA_SHARE_RECORD_PICTURE_CALLBACK callback, void* user);

  // ---- Properties
  struct Hdr {
    uint32_t value = 0;
    bool isDisplayOn = false, isDisplaySupported = false;
  };
  static constexpr int32_t Muted = -1;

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
  RecordSettings SettingsFor(uint32_t flags) const;
  uint32_t Begin(const RecordSettings& settings, const RecordTarget& target, std::shared_ptr<Recording>* begun);
  std::optional<Endings::Ending> Replace(std::shared_ptr<Recording> next, bool isByHost);
  std::optional<Endings::Ending> EndCurrent();
  bool WaitForEndings(std::chrono::milliseconds limitInCallback);
  std::shared_ptr<CAVFileWriter> LendWriter();
  std::shared_ptr<Recording> CurrentWithPictures() const;
  uint32_t Snapshot(SnapshotKind kind, SnapshotOrder order);
  void ApplyVolume();
  void ForgetHdr();
  void RestoreDisplayHdr();

  SnapshotQueue snapshots;

  mutable std::mutex lock;    // guards what follows
  CAVEncoder encoderSettings; // keeps them by the encoder's rules; every record has an encoder of its own
  PictureFormat pictureFormat;
  PreviewWindow window;
  AudioProperties audio;
  int32_t volume = 50;
  uint32_t hdrValue = 0;
  ColourMetadata hdrMetadata = {};
  DisplayHdrStatus* displayBeforeHdr = nullptr;
  // A writer outlives its record: files that it has handed off may still be being finished.
  std::vector<std::unique_ptr<CAVFileWriter>> idleWriters;
  std::shared_ptr<Recording> current;
  bool isStartedByHost = false; // the recorder then holds the library's services

  Endings endings;
};

} // namespace orva
