// A ChannelRecording is one recording of one channel, from its start until its files are finished.
//
// Frames and audio arrive on the engine's threads, each of which holds a Visit while it encodes and writes.
#pragma once

#include "core/audio/audio_encoding.h"
#include "core/audio/ended_audio.h"
#include "core/audio/waiting_audio.h"
#include "core/feed/frame_fitter.h"
#include "core/feed/worker.h"
#include "core/record/source_timeline.h"
#include "core/record/staged_recording.h"
#include "device/host_callbacks.h"
#include "device/record/record_plan.h"

namespace orva::device {

class ChannelRecording final : public StagedRecording, public RecordCopy, private EncodedAudioSink {
 public:
  ChannelRecording(std::shared_ptr<HostCallbacks> host, uint32_t channel, const RecordPlan& plan,
                   std::weak_ptr<StagedRecording> earlier);

  // Open waits for no disk, so the caller may hold the device lock. Nothing is recorded before Begin, which may wait
  // for two seconds. After a failure of either the recording is simply dropped.
  Status Open(const FileTarget& target);
  Status Begin(const FileTarget& target);
  void Drop();
  const RecordPlan& Plan() const { return plan; }
  bool IsCopy() const { return plan.flags & PassThroughFlag; }

  void Arm(uint64_t now);
  void Pause(uint64_t now) { timeline.Pause(now); }
  void Resume(uint64_t now);
  void TakeMetadata(const uint8_t* data, uint32_t length, uint64_t time);
  void SetDynamicProperties(const EncoderSettings& values);
  // A copy sees each recording of its source as a run of its own, so its file goes on when the source is restarted.
  bool CopyVideo(uint64_t run, Packet packet) override;
  void CopyAudio(uint64_t run, Packet packet) override;

  // While a Visit exists, the recording is not finished. Where the end has come before it, it converts to false, and
  // the sample must be dropped.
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
  bool TakeFrame(uint64_t run, const SourceFrame& frame, double shape, bool makeKeyFrame);
  void EncodeFrame() noexcept; // This encodes on the calling thread.
  void BeginEncoding();        // This encodes on the recording's own thread, and EndEncoding waits for it.
  void EndEncoding();
  void DeliverFrame();
  // The result is true while the recording waits for a key frame.
  bool TakeOnBoardVideo(uint64_t run, const EngineSample& sample);
  void TakeAudio(uint64_t run, const EngineSample& block, const PcmFormat& format);

 private:
  struct FrameJob {
    FrameView frame;
    double shape = 0; // as in the plan
    Stamp stamp;
    bool makeKeyFrame = false, isEncoded = false;
    Packet result;
  };

  MediaCallback MediaCallbackFor(const FileTarget& target) const;
  bool OpenEncoder();
  void SetStart(uint64_t placed);
  FrameView InShapeOfRecording();
  uint64_t TimeOfFrame(uint64_t captured, uint64_t number);
  void DeliverVideo(const Packet& sample);
  void FollowVideo(const Stamp& latest);
  void ReleaseAudio();
  void EncodeAudio(PcmBytes pcm, const SourceTimeline::Place& place);
  void OnEncodedAudio(const Packet& sample, const Stamp&) override;
  void OnAudioFailure() override { files.OnEncoderFailure(Medium::Audio); }
  std::optional<AudioBalance> ReadAudioBalance() override { return files.ReadAudioBalance(0); }

  void ReportFailedFrame();
  void LogMissedFrames() const;
  void Drain() override;
  void AnnounceEnd(FileSink::MediaRoute route) override;
  bool IsStuck() const override { return host->IsStuck(); }
  bool IsInside() const override { return samples.IsInside() || StagedRecording::IsInside(); }

  const std::shared_ptr<HostCallbacks> host;
  const uint32_t channel;
  RecordPlan plan; // Open may still change the plan, later nobody does.
  ThreadGate samples;
  SourceTimeline timeline;
  std::atomic<uint64_t> start = 0; // by the media clock; 0: the files know it, or need none
  CAVEncoder encoder;

  // ---- Only EncodeFrame uses these, on the video thread or on the worker's
  FrameFitter fitter;
  FrameBuffer fitted;

  // ---- Only the video thread uses these
  FrameJob job;
  std::optional<uint64_t> firstFrame; // its time
  double latestFrame = 0;             // the source's time, in seconds
  uint64_t takenFrames = 0, missedFrames = 0;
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
};

} // namespace orva::device
