// The four record channels of a device: each has its encoder settings and at most one recording. They are safe from any
// thread. Channel numbers are below RecordChannelCount.
#pragma once

#include "device/record/channel_recording.h"

namespace orva::device {

class RecordChannels {
 public:
  explicit RecordChannels(std::shared_ptr<HostCallbacks> host) : host(std::move(host)) {}

  void Preset(const Model& model);
  const CheckedEncoderSettings& Settings(uint32_t channel) const { return channels[channel].settings; }
  Status SetVideoProperty(const PathSetup& source, uint32_t channel, EncoderSettings values, bool isExtended);
  Status SetVideoDynamicProperty(uint32_t channel, const EncoderSettings& values);
  Status SetAudioProperty(uint32_t channel, uint32_t format, uint32_t bitRate);

  // The caller holds the device lock, so that the source doesn't change. It must release `started` after that lock,
  // because destroying a recording that failed to start waits for its files. A start is complete with Begin, without
  // the lock.
  Status StartRecord(uint32_t channel, const RecordPlan& plan, const FileTarget& request,
                     std::shared_ptr<ChannelRecording>* started);
  Status StartFailsafeRecord(uint32_t channel, uint32_t sourceChannel, const FileTarget& request,
                             std::shared_ptr<ChannelRecording>* started);
  Status Begin(uint32_t channel, const std::shared_ptr<ChannelRecording>& started, const FileTarget& request);
  std::shared_ptr<ChannelRecording> Current(uint32_t channel) const; // null while the channel is idle
  std::shared_ptr<medical::Examination> Examination() const;         // null while no channel records DICOM

  // These may wait for callbacks, so the caller doesn't hold the device lock. StopRecord returns the channel's latest
  // recording, whose files may not be finished yet. It waits for the disk only until a media callback has had all
  // bytes. `limit` is for the encoder and the disk together.
  std::shared_ptr<ChannelRecording> StopRecord(uint32_t channel, std::chrono::milliseconds limitForDisk,
                                               std::chrono::milliseconds limit = WithoutLimit);
  void EndRecord(uint32_t channel, const std::shared_ptr<ChannelRecording>& recording); // doesn't wait, nor end another
  void EndRunning(uint32_t channel); // Unlike StopRecord, this makes no end-of-stream calls for an idle channel.
  // The default is for a device that goes on: a disk that hangs must not hold up its picture and its other channels.
  void StopAllRecords(bool sparesKept, std::chrono::milliseconds limitForDisk = Patience);
  void WaitForFiles();

  // The engine's threads call these.
  // `shape` is that of the whole frame as it is to be seen, width by height.
  void RecordVideoFrame(uint64_t run, const SourceFrame& frame, double shape, Steering steering);
  void RecordAudioBlock(uint64_t run, const EngineSample& block, const PcmFormat& format, Steering steering);
  // true: the card has to send a key frame
  bool TakeOnBoardVideo(uint32_t stream, uint64_t run, const EngineSample& sample);

 private:
  struct Channel {
    CheckedEncoderSettings settings; // has a lock of its own
    std::shared_ptr<ChannelRecording> current;
    std::optional<uint32_t> sourceChannel; // that a fail-safe copy still follows; for other recordings this one
    bool isDicom = false;                  // so the recording is of one patient
    // Recordings stay here until their files are reported. The latest is the last.
    std::vector<std::shared_ptr<ChannelRecording>> finishing;
  };

  void Install(uint32_t channel, const std::shared_ptr<ChannelRecording>& recording, uint32_t sourceChannel);
  std::shared_ptr<ChannelRecording> CurrentOfSource(uint32_t channel) const; // null also for a copy that gets nothing
  bool EndCurrent(Channel& channel);
  std::shared_ptr<ChannelRecording> LatestEnded(uint32_t channel) const; // null once its files are reported

  const std::shared_ptr<HostCallbacks> host;
  mutable std::mutex lock; // It guards the recordings of the channels, and is held only for moments.
  std::array<Channel, RecordChannelCount> channels;
};

} // namespace orva::device
