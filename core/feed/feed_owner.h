// A FeedOwner has what buffer recorders and broadcast sessions have in common, and keep from run to run: properties,
// overlays, snapshot requests, and the entry points for input. A subclass adds start and stop: it builds a Feed from
// Settings() and Parts(), and publishes it with SetFeed.
//
// Every call may come from any thread, also from inside a callback. The lock is held only to read or change members:
// never while a feed is opened, fed or stopped, and never while the host is called.
#pragma once

#include "core/feed/feed.h"
#include "core/feed/whole_samples.h"

namespace orva {

class FeedOwner : public CAVAlphaBlender {
 public:
  // ---- Input. It is checked in any state, and dropped with success when no feed takes it. A PCM format of null is the
  // feed's own. The time of a packet is `info.hostTime`.
  Status SetVideoUncompressionBuffer(Eye eye, const FedFrame& fed, const FrameOptions& options);
  Status SetVideoStereoUncompressionBuffer(const FedFrame& bothEyes, StereoLayout layout);
  Status CommitVideo3DUncompressionBuffer(const StereoCommit& commit);
  Status SetVideoCompressionBuffer(Bytes packet, bool isKeyFrame, const PacketInfo& info);
  Status SetAudioUncompressionBuffer(const PcmFormat* format, Bytes pcm, double time,
                                     OnBacklog onBacklog = OnBacklog::Wait);
  Status SetAudioMixingUncompressionBuffer(uint32_t track, uint32_t input, const PcmFormat* format, Bytes pcm);
  Status MixAudioUncompressionBuffer(uint32_t track, bool keepInSync, double time);
  Status SetAudioCompressionBuffer(uint32_t track, Bytes packet, const PacketInfo& info);

  // ---- Snapshots. The method sets the job's kind.
  Status SnapshotBmp(const SnapshotJob& job) { return Snapshot(SnapshotKind::Bitmap, job); }
  Status SnapshotJpg(const SnapshotJob& job) { return Snapshot(SnapshotKind::Photo, job); }

  // ---- Properties
  Status SetVideoProperty(const VideoProperties& properties); // while stopped; Keep in the encoder's leaves a value
  VideoProperties GetVideoProperty() const { return Settings().video; }
  virtual Status SetVideoDynamicProperty(uint32_t mode, uint32_t quality, uint32_t bitRate,
                                         uint32_t gop);  // while running
  Status SetAudioMxProperty(AudioProperties properties); // for the next start; Keep leaves the format or bit rate
  AudioProperties GetAudioMxProperty() const { return Settings().audio; }
  void SetAudioVolume(int32_t volume);
  int32_t GetAudioVolume() const;
  void SetSoundRenderer(const SoundRenderer& renderer); // for the next start
  uint32_t GetSoundRenderer() const;

  std::shared_ptr<Feed> CurrentFeed() const; // null while stopped

  std::atomic<uint32_t> noiseRemoval = 0;

 protected:
  // `callbacks` are the subclass's FeedCallbacks; they are not used during construction.
  template <class Callbacks>
  FeedOwner(Callbacks& callbacks, uint32_t logNumber, Volume volume)
      : logNumber(logNumber), snapshots(callbacks), volume(volume) {}

  virtual FeedObserver& Observer() = 0;
  // Both are called under the lock.
  virtual void AdaptAudio(AudioProperties*) const {} // to what the output can take
  virtual void ApplyVolume(Volume newVolume);
  virtual std::shared_ptr<medical::Examination> Examination() const { return nullptr; } // that is being recorded

  FeedSettings Settings() const;
  FeedParts Parts(PacketSink& sink, Stamper& stamper);
  void SetFeed(std::shared_ptr<Feed> next); // under the lock; the caller keeps the previous one alive beyond it

  const uint32_t logNumber;
  SnapshotQueue snapshots;
  mutable std::mutex lock; // guards what follows, and the subclass's state

 private:
  // `Use` is called with the feed or its video input. Input that nobody takes is dropped with success.
  template <class Use>
  Status WithFeed(Use use);
  template <class Use>
  Status WithVideo(Use use);
  template <class Use>
  Status WithPcm(uint32_t stream, PcmBytes pcm, const PcmFormat* format, Use use);
  AudioProperties AudioInForce() const; // of the feed, or else for the next one
  Status Snapshot(SnapshotKind kind, SnapshotJob job);

  CheckedEncoderSettings encoderSettings;
  FrameFormat frameFormat;
  ViewWindow window;
  uint32_t flags = 0;
  AudioProperties audio;
  Volume volume;
  SoundRenderer soundRenderer;
  std::shared_ptr<Feed> feed;
  WholeSamples wholeSamples;               // has a lock of its own
  std::atomic<bool> hasLoggedDrop = false; // since the last start
};

} // namespace orva
