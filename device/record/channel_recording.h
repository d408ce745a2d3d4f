// A ChannelRecording is one recording of one channel, from its start until its files are finished.
//
// Frames and audio arrive on the engine's threads, each of which holds a Visit while it encodes and writes.
//
// End may be called on any thread, even by a host callback that runs inside a Visit. It therefore never blocks: it
// makes later Visits fail and starts a background thread, which
//   1. waits until the Visits in progress are over,
//   2. drains the encoder and hands the files to their writers to be closed (stage Closed),
//   3. waits until the media callback has had their last bytes (stage HandedOff),
//   4. waits until the files are complete and their done callbacks have returned (stage Reported).
// So a frame is written completely or not at all, and no thread waits for work further up its own stack.
//
// A recorder's Recording has no such stages: its end is one of the recorder's stops, because the next recording waits
// for it and takes over its writer (recording/share_recorder.h). A channel may be finishing several recordings at a
// time, each with two files, and the host and the device's end wait for different stages of them. What both ways need
// is in DeferredStops, FileSink and MediaBytes.
#pragma once

#include "core/api/deferred_stop.h"
#include "core/audio/audio_encoding.h"
#include "core/audio/ended_audio.h"
#include "core/audio/waiting_audio.h"
#include "core/feed/worker.h"
#include "core/record/media_bytes.h"
#include "core/record/source_timeline.h"
#include "device/host_callbacks.h"
#include "device/record/missed_frames.h"
#include "device/record/record_plan.h"

namespace orva::device {

class ChannelRecording final : public FileClose,
                               public std::enable_shared_from_this<ChannelRecording>,
                               private EncodedAudioSink {
 public:
  ChannelRecording(std::shared_ptr<HostCallbacks> host, uint32_t channel, const RecordPlan& plan);

  // Open waits for no disk, so the caller may hold the device lock. Nothing is recorded before Begin, which may wait
  // for two seconds. After a failure of either the recording is simply dropped.
  Status Open(const FileTarget& target);
  Status Begin(const FileTarget& target);
  void Drop();
  const RecordPlan& Plan() const { return plan; }
  bool IsCopy() const { return plan.flags & record_flag::PassThrough; }
  // The copy gets what this recording writes, beginning with the next key frame.
  void AddCopy(std::shared_ptr<ChannelRecording> copy);

  void Arm(uint64_t now);
  void Pause(uint64_t now) { timeline.Pause(now); }
  void Resume(uint64_t now);
  void TakeMetadata(const uint8_t* data, uint32_t length, uint64_t time);
  void SetDynamicProperties(const EncoderSettings& values);
  FileSink& Files() { return files; }

  // While a Visit exists, the recording is not finished. After End it converts to false, and the sample must be
  // dropped.
  class Visit {
   public:
    explicit Visit(std::shared_ptr<ChannelRecording> visited)
        : recording(std::move(visited)), scope(recording->samples) {}
    explicit operator bool() const { return bool(scope); }
    ChannelRecording* operator->() const { return recording.get(); }

   private:
    const std::shared_ptr<ChannelRecording> recording;
    const ThreadGate::Scope scope;
  };

  // A frame goes through TakeFrame, encoding and DeliverFrame as separate calls, so that channels can encode it in
  // parallel. TakeFrame returns false when the recording skips the frame.
  bool TakeFrame(uint64_t run, const SourceFrame& frame, bool makeKeyFrame);
  void EncodeFrame() noexcept; // This encodes on the calling thread.
  void BeginEncoding();        // This encodes on the recording's own thread, and EndEncoding waits for it.
  void EndEncoding();
  void DeliverFrame();
  // The result is true while the recording waits for a key frame.
  bool TakeOnBoardVideo(uint64_t run, const EngineSample& sample);
  void TakeAudio(uint64_t run, const EngineSample& block, const PcmFormat& format);

  void End();
  // These give up when a host callback is stuck, and return at once inside a callback of this recording. The first
  // limit is for the disk alone.
  void WaitUntilHandedOff(std::chrono::milliseconds limitForDisk, std::chrono::milliseconds limit = WithoutLimit);
  void WaitUntilReported() { WaitPatiently(Stage::Reported); }
  // The channel's next recording begins. Where only the disk still holds back the last bytes, they end here for the
  // media callback, but not for the file.
  void LeaveBytes();
  bool Wait(uint32_t milliseconds) override;
  bool CallsBackMedia() const override { return false; } // The last bytes of its files have come when it is handed off.
  bool HasFailed() const override { return hasFailed; }
  bool IsHandedOff() { return WaitFor(Stage::HandedOff, {}); }
  bool IsReported() { return WaitFor(Stage::Reported, {}); }

 private:
  enum class Stage { Open, Closed, HandedOff, Reported };
  using Copies = std::array<std::shared_ptr<ChannelRecording>, RecordChannelCount>;
  struct FrameJob {
    FrameView frame;
    Stamp stamp;
    bool makeKeyFrame = false, isEncoded = false;
    Packet result;
  };

  FileSink::Callbacks FileCallbacks() const;
  MediaCallback MediaCallbackFor(const FileTarget& target) const;
  bool OpenEncoder();
  uint64_t TimeOfFrame(uint64_t captured, uint64_t number);
  void DeliverVideo(const Packet& sample);
  void FollowVideo(const Stamp& latest);
  void ReleaseAudio();
  void EncodeAudio(PcmBytes pcm, const SourceTimeline::Place& place);
  void OnEncodedAudio(const Packet& sample, const Stamp&) override;
  void OnAudioFailure() override { files.OnEncoderFailure(Medium::Audio); }
  std::optional<AudioBalance> ReadAudioBalance() override { return files.ReadAudioBalance(0); }
  template <class Write>
  void ForEachCopy(Write write);
  bool CopyVideo(uint64_t source, Packet sample);
  void CopyAudio(uint64_t source, Packet sample);
  void PassAudioToCopies(uint64_t end);

  void ReportFailedFrame();
  void LogMissedFrames() const;
  void DrainEncoder() noexcept;
  void Finish();
  void EndBytes();
  void Reach(Stage next);
  bool IsInside() const;
  bool WaitFor(Stage wanted, std::chrono::milliseconds limit);
  bool WaitPatiently(Stage wanted, std::chrono::milliseconds limit = WithoutLimit);

  const std::shared_ptr<HostCallbacks> host;
  const uint32_t channel;
  // This is the CallbackScope of the done and media callbacks, which share it because they may outlive the recording.
  const std::shared_ptr<const void> fileScope = std::make_shared<char>();
  const uint64_t serial; // It rises from recording to recording.
  RecordPlan plan;       // Open may still change the plan, later nobody does.
  ThreadGate samples;
  SourceTimeline timeline;
  CAVEncoder encoder;
  FileSink files;
  std::atomic<bool> copyWantsKeyFrame = false, hasFailed = false;
  const MediaBytes bytes;

  // ---- Only the video thread uses these
  FrameJob job;
  std::optional<uint64_t> firstFrame; // its time
  uint64_t onBoardFrames = 0;
  MissedFrames frames;
  bool hasLoggedMissingEncoder = false;
  Worker worker; // It encodes a frame while the video thread encodes that of another channel.

  EndedAudio endedAudio;
  // This guards the members below until the end. No export takes it, so the host may be called under it.
  std::mutex audioLock;
  uint64_t audioRun = 0;
  PcmFormat pcmFormat;
  WaitingAudio earlyAudio;
  PcmConverter converter;
  AudioEncoding audioEncoding;

  std::mutex copyLock; // It guards the audio that waits, and keeps the packets for the copies in order.
  WaitingAudio copiedAudio;

  DeferredStops ending; // has the one call of Finish
  std::mutex lock;      // It guards the members below.
  std::condition_variable changed;
  Stage stage = Stage::Open;
  Copies copies; // The index is the channel of the copy.
};

} // namespace orva::device
