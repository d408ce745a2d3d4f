// The four record channels of a device: each has its encoder settings and at most one recording. Safe from any thread.
// Channel numbers are below RecordChannelCount; the results are status codes.
#pragma once

#include "device/record/channel_recording.h"

namespace orva::device {

class RecordChannels {
 public:
  explicit RecordChannels(std::shared_ptr<HostCallbacks> host) : host(std::move(host)) {}

  void Preset(const Model& model);
  const CAVEncoder& Settings(uint32_t channel) const { return channels[channel].settings; }
  uint32_t SetVideoProperty(const PathSetup& source, uint32_t channel, EncoderSettings values, bool isExtended);
  uint32_t SetVideoDynamicProperty(uint32_t channel, const EncoderSettings& values);
  uint32_t SetAudioProperty(uint32_t channel, uint32_t format, uint32_t bitRate);

  // The caller holds the device lock, so that the source doesn't change. It must release `started` after that lock,
  // because destroying a recording that failed to start waits for its files.
  uint32_t StartRecord(uint32_t channel, const RecordPlan& plan, const RecordRequest& request,
                       std::shared_ptr<Recording>* started);
  uint32_t StartFailsafeRecord(uint32_t channel, uint32_t sourceChannel, const RecordRequest& request,
                               std::shared_ptr<Recording>* started);
  std::shared_ptr<Recording> Current(uint32_t channel) const; // null while it is idle

  // These may wait for callbacks: not under the device lock. StopRecord returns the channel's latest recording, whose
  // files may not be finished yet.
  std::shared_ptr<Recording> StopRecord(uint32_t channel);
  void EndRunning(uint32_t channel); // stops only when there is a recording
  void StopAllRecords(bool sparesKept);
  void WaitForFiles();

  // On the engine's threads.
  void RecordVideoFrame(uint64_t run, const SourceFrame& frame, Steering steering);
  void RecordAudioBlock(uint64_t run, const EngineSample& block, const PcmFormat& format, Steering steering);
  bool WriteHardwareEncoderVideo(uint32_t stream, uint64_t run, const EngineSample& sample); // true: send a key frame

 private:
  struct Channel {
    CAVEncoder settings; // never opened; has locks of its own
    std::shared_ptr<Recording> current;
    uint32_t sourceChannel = 0;                        // of a fail-safe copy
    std::vector<std::shared_ptr<Recording>> finishing; // until their files are reported, the latest last
  };

  void Install(uint32_t channel, const std::shared_ptr<Recording>& recording, uint32_t sourceChannel);
  bool EndCurrent(Channel& channel);
  std::shared_ptr<Recording> HandOffLatest(uint32_t channel);

  const std::shared_ptr<HostCallbacks> host;
  mutable std::mutex lock; // guards the recordings of the channels; held only for moments
  std::array<Channel, RecordChannelCount> channels;
};

} // namespace orva::device
