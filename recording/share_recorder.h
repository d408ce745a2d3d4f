// The host feeds the 64 recorders with its own video and audio, alone or in synchronized groups.
//
//   CAVShareRecorder   one of the pool: a FeedOwner (input, properties, overlays) that starts and stops recordings
//   Recording          one recording: a Feed with a timeline and a FileSink
//   CAVSyncRecorder    a group of recorders and record channels of devices
//
// Every function may be called from any thread of the host, also inside a callback.
#pragma once

#include "core/feed/feed_owner.h"
#include "recording/recording.h"

namespace orva {

class CAVShareRecorder : public FeedOwner {
 public:
  explicit CAVShareRecorder(uint32_t record);

  Status StartRecord(uint32_t flags, const FileTarget& target, std::shared_ptr<Recording>* begun = nullptr);
  Status StartFailsafeRecord(CAVShareRecorder& followed, const FileTarget& target);
  Status StopRecord(bool noWait, uint32_t milliseconds);

  // For the group that has started `record`, which now begins to end. Any other recording goes on.
  void EndRecord(const std::shared_ptr<Recording>& record);
  void WaitForSnapshots(std::chrono::milliseconds limit) { (void)snapshots.WaitForServed(limit); }
  void StopAtExit(); // in the background: the exiting thread may be one of the recording's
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
  FeedObserver& Observer() override { return callbacks; }
  std::shared_ptr<medical::Examination> Examination() const override;

  FeedSettings SettingsFor(uint32_t flags) const;
  Status Begin(const FeedSettings& settings, const FileTarget& target, std::shared_ptr<Recording>* begun);
  std::shared_ptr<Recording> Replace(std::shared_ptr<Recording> next);
  void EndCurrent();
  void ForgetHdr();

  // The lock of the FeedOwner guards the members below.
  uint32_t hdrValue = 0;
  ColorMetadata hdrMetadata = {};
  std::shared_ptr<Recording> current;
  std::weak_ptr<Recording> latest; // It owns itself until its files are reported.
};

} // namespace orva
