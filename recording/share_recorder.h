// Buffer recording: 64 recorders that the host feeds with its own pictures and sound, alone or in synchronized groups.
//
//   CAVShareRecorder   one of the pool: properties, callbacks, overlays, and the start and stop of its records
//   Recording          one record. The host's feeding threads come in through VideoInput and SoundInput, get their
//   times
//                      from the TimeLine and leave their samples to a worker or a timer, or encode them themselves;
//                      VideoTrack and SoundTrack encode, RecordOutput writes, VideoPreview and PreviewOutput show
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
  explicit CAVShareRecorder(RecorderCallbacks& callbacks);
  ~CAVShareRecorder() override;

  // ---- Records; the results are status codes
  uint32_t StartRecord(uint32_t flags, const RecordTarget& target);
  uint32_t StartFailsafeRecord(CAVShareRecorder& followed, const RecordTarget& target);
  // `close` receives the wait for the file.
  uint32_t StopRecord(bool noWait, uint32_t milliseconds, std::shared_ptr<FileClose>* close = nullptr);
  void ArmRecord(uint64_t time);
  void PauseRecord(uint64_t time);
  void ResumeRecord(uint64_t time);
  void SegmentRecord();
  bool IsStartedByHost() const;               // and not by a group
  std::shared_ptr<Recording> Current() const; // null while stopped

  uint32_t Snapshot(SnapshotOrder order);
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

  RecorderCallbacks& callbacks;
  std::atomic<uint32_t> soundRenderer = 0, noiseRemoval = 0;

 private:
  RecordSettings SettingsFor(uint32_t flags) const;
  uint32_t Begin(const RecordSettings& settings, const RecordTarget& target, std::shared_ptr<Recording>* begun);
  std::optional<Endings::Ending> Replace(std::shared_ptr<Recording> next, bool isByHost);
  bool WaitForEndings(std::chrono::milliseconds limitInCallback);
  std::shared_ptr<CAVFileWriter> LendWriter();
  void ApplyVolume();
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
