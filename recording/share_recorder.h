// The host feeds the 64 recorders with its own video and audio, alone or in synchronized groups.
//
//   CAVShareRecorder   one of the pool: a FeedOwner (input, properties, overlays) that starts and stops recordings
//   Recording          one recording: a Feed with a timeline and a FileSink
//   CAVSyncRecorder    a group of recorders and record channels of devices
//
// Every function may be called from any thread of the host, also inside a callback.
//
// A recording ends in the background, as one of the recorder's `stops`. The next one waits for that, though not for a
// disk that hangs, and takes over the writer, which reports its files in their order. A device's channels have another
// way, for which ChannelRecording gives the reasons.
#pragma once

#include "core/api/deferred_stop.h"
#include "core/feed/feed_owner.h"
#include "core/runtime/services.h"
#include "recording/recording.h"

namespace orva {

class CAVShareRecorder : public FeedOwner {
 public:
  explicit CAVShareRecorder(uint32_t record);

  Status StartRecord(uint32_t flags, const FileTarget& target, std::shared_ptr<Recording>* begun = nullptr);
  Status StartFailsafeRecord(CAVShareRecorder& followed, const FileTarget& target);
  Status StopRecord(bool noWait, uint32_t milliseconds);

  // A group stops its member with these, in the background. Any other recording than `record` goes on. The wait returns
  // that for its file, if it has one of its own, and if the disk has not held it up for `limitForDisk`.
  using PendingStop = std::shared_future<std::shared_ptr<FileClose>>;
  std::optional<PendingStop> EndMemberRecord(const std::shared_ptr<Recording>& record);
  std::shared_ptr<FileClose> WaitForMemberRecord(const std::optional<PendingStop>& stop,
                                                 std::chrono::milliseconds limitForDisk);

  void WaitForSnapshots(std::chrono::milliseconds limit) { (void)snapshots.WaitForServed(limit); }
  void StopAtExit(); // in the background
  void ArmRecord(uint64_t time);
  void PauseRecord(uint64_t time);
  void ResumeRecord(uint64_t time);
  void SegmentRecord();
  bool IsStuck() const { return callbacks.IsStuck(); }
  bool IsStartedByHost() const;               // false for a recording that a group has started
  std::shared_ptr<Recording> Current() const; // null while stopped

  void SetMetadataHeader(const MetadataHeader& header, bool isWide);
  Status SetMetadataDataBuffer(Bytes data, uint32_t type, double time);

  Status SetVideoHDR(uint32_t value, void* device);
  uint32_t GetVideoHDR() const;

  RecorderCallbacks callbacks;

 private:
  using IsHeldUp = std::function<bool()>; // by a disk, for longer than the caller wants to wait

  FeedObserver& Observer() override { return callbacks; }
  void AdaptAudio(AudioProperties* properties) const override;
  std::shared_ptr<medical::Examination> Examination() const override;

  FeedSettings SettingsFor(uint32_t flags) const;
  Status Begin(const FeedSettings& settings, const FileTarget& target, std::shared_ptr<Recording>* begun);
  std::optional<PendingStop> Replace(std::shared_ptr<Recording> next, bool isByHost);
  std::optional<PendingStop> EndCurrent();
  bool WaitForStops(std::chrono::milliseconds limitInCallback, std::chrono::milliseconds limit,
                    const IsHeldUp& isHeldUpByDisk = nullptr);
  std::shared_ptr<Recording> Ending() const;
  bool IsHeldUpByDisk(std::chrono::milliseconds limit) const;
  bool AreBytesHeldUp() const;
  void LeaveBytes();
  std::shared_ptr<CAVFileWriter> LendWriter();
  void ForgetHdr();

  // The lock of the FeedOwner guards the members below.
  uint32_t hdrValue = 0;
  ColorMetadata hdrMetadata = {};
  // A writer outlives its recording, because the files that it has handed off may still be being finished.
  std::vector<std::unique_ptr<CAVFileWriter>> idleWriters;
  std::shared_ptr<Recording> current;
  bool isStartedByHost = false; // While this is true, the recorder holds the library's services.
  std::optional<PendingStop> latestStop;
  std::weak_ptr<Recording> ending; // by the latest stop

  DeferredStops stops;
};

} // namespace orva
