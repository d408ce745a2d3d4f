// Recording: one record of one channel, from its start until its files are finished.
//
// Samples come in on the engine's threads, each inside a Visit. End may come from anywhere, also from a callback in the
// middle of a sample. So it only shuts the door: a thread of its own waits until the last sample is through, empties
// the encoder and closes the files. No sample is cut in two, and nobody waits for himself.
#pragma once

#include "device/record_files.h"
#include "device/record_timeline.h"
#include "device/side_thread.h"

namespace orva::device {

class Recording final : public FileClose,
                        public std::enable_shared_from_this<Recording>,
                        private SoundEncoding::Output {
 public:
  Recording(std::shared_ptr<HostCallbacks> host, uint32_t channel, const RecordPlan& plan);

  uint32_t Open(const RecordRequest& request); // a status code
  const RecordPlan& Plan() const { return plan; }
  bool IsCopy() const { return plan.flags & record_flag::PassThrough; }
  // From its next key frame on, the copy gets what this record writes.
  void AddCopy(std::shared_ptr<Recording> copy);

  void Arm(uint64_t now);
  void Pause(uint64_t now) { timeline.Pause(now); }
  void Resume(uint64_t now);
  void WriteMetadata(const uint8_t* data, uint32_t length, uint64_t time, uint32_t type);
  void SetDynamicProperties(const EncoderSettings& values);
  RecordFiles& Files() { return files; }

  // Keeps the record from being finished. False when it has been ended: it takes no more samples.
  class Visit {
   public:
    explicit Visit(std::shared_ptr<Recording> visited) : recording(std::move(visited)), scope(recording->samples) {}
    explicit operator bool() const { return bool(scope); }
    Recording* operator->() const { return recording.get(); }

   private:
    const std::shared_ptr<Recording> recording;
    const Activity::Scope scope;
  };

  // A raw frame takes these steps, so that channels can encode it side by side. False: the record doesn't want it.
  bool TakeFrame(uint64_t run, const SourceFrame& frame, bool makeKeyFrame);
  void EncodeFrame() noexcept; // on this thread
  void BeginEncoding();        // or on the record's own, until EndEncoding
  void EndEncoding();
  void WriteFrame();
  // True: the record waits for a key frame.
  bool WriteOnBoardVideo(uint64_t run, const EngineSample& sample);
  void WriteSound(uint64_t run, const EngineSample& block, const PcmFormat& format);

  void End();
  // These wait for the machine as long as it takes, but not for a callback of the host that is stuck, and not at all
  // inside a callback of this record.
  void WaitUntilHandedOff() { WaitPatiently(Stage::HandedOff); }
  void WaitUntilReported() { WaitPatiently(Stage::Reported); }
  bool Wait(uint32_t milliseconds) override;             // inside a callback it, too, gives up on one that is stuck
  bool CallsBackMedia() const override { return false; } // its last bytes have come when it is handed off
  bool HasFailed() const override { return hasFailed; }
  bool IsReported();

 private:
  enum class Stage { Open, HandedOff, Reported };
  using Copies = std::array<std::shared_ptr<Recording>, RecordChannelCount>;
  struct FrameJob {
    RawFrame frame;
    uint64_t time = 0;
    bool makeKeyFrame = false, isEncoded = false;
    EncodedSample result;
  };

  bool OpenEncoder();
  void DeliverVideo(const EncodedSample& sample);
  void WriteEncodedSound(const EncodedSample& sample, const Stamp&) override;
  void OnSoundFailure() override { files.TellFailure(ORVA_RECORD_FAIL_AUDIO_ENCODER); }
  std::optional<SoundBalance> ReadSoundBalance() override { return files.ReadSoundBalance(); }
  template <class Write>
  void ForEachCopy(Write write);
  bool CopyVideo(uint64_t source, EncodedSample sample);
  void CopyAudio(uint64_t source, EncodedSample sample);

  void DrainEncoder() noexcept;
  void Finish();
  void Reach(Stage next);
  bool IsInside() const;
  bool WaitFor(Stage wanted, std::chrono::milliseconds limit);
  bool WaitPatiently(Stage wanted, std::chrono::milliseconds limit = WithoutLimit);

  const std::shared_ptr<HostCallbacks> host;
  const uint32_t channel;
  const uint64_t serial; // rises from record to record
  RecordPlan plan;       // fixed by Open
  Activity samples;
  RecordTimeline timeline;
  CAVEncoder encoder;
  RecordFiles files;
  std::atomic<bool> copyWantsKeyFrame = false, hasFailed = false;

  // Of the picture thread.
  FrameJob job;
  std::optional<SideThread> sideThread;

  // Of the sound thread.
  PcmConverter converter;
  SoundEncoding soundEncoding;

  std::mutex lock; // guards the rest
  std::condition_variable changed;
  Stage stage = Stage::Open;
  Copies copies; // by their channel
};

} // namespace orva::device
