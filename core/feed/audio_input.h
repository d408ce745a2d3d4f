// AudioInput converts and mixes the audio that the host feeds, and passes it to the tracks and the preview: on the
// feeding thread, on a worker, or block by block on timer ticks. No accepted audio is lost unless a timer sets the pace
// or the feeder may not wait.
#pragma once

#include "core/audio/audio_mixer.h"
#include "core/audio/audio_queue.h"
#include "core/audio/ended_audio.h"
#include "core/audio/waiting_audio.h"
#include "core/feed/audio_track.h"
#include "core/feed/feed_gate.h"
#include "core/feed/feed_parts.h"
#include "core/feed/feed_timer.h"
#include "core/feed/video_track.h"
#include "core/feed/worker.h"

#include <deque>

namespace orva {

// A feeder does this when the encoder is seconds behind. A capture thread must never wait.
enum class OnBacklog { Wait, Drop };

class AudioInput {
 public:
  AudioInput(const FeedSettings& settings, const FeedParts& parts, PreviewOutput& preview,
             const VideoTrack& videoTrack);

  bool OpenEncoders();
  bool Start(); // false: there is no timer
  // Waits until all audio that was taken has gone on, and closes the tracks.
  void Stop();
  void LogDroppedInput() const; // once the video has ended, too
  // The audio that has waited for the first frame may go on.
  void Wake() { worker.Wake(); }
  void FollowVideo(const Stamp& latest); // brings out what the encoders hold when the audio has ended before

  // These are for the feeding threads. A format of null is the feed's own. Accepted input returns the sink's status.
  Status FeedPcm(PcmBytes pcm, const PcmFormat* pcmFormat, double time, OnBacklog onBacklog);
  Status FeedMixingInput(uint32_t track, uint32_t input, PcmBytes pcm, const PcmFormat* pcmFormat);
  Status Mix(uint32_t track, bool keepInSync, double time);
  Status FeedCompressed(uint32_t track, Bytes packet, PacketInfo info);

  // The timer calls this on each tick, in seconds.
  void AudioMediaTimerCallback(double time, double arrivalTime);

 private:
  struct Track {
    Track(uint32_t number, const FeedSettings& settings, const FeedParts& parts);
    AudioMixer mixer;                    // under the gate
    WaitingAudio earlyPcm, earlyPackets; // a feeder brings packets, and another thread may bring PCM
    TimedPcm forTimer;                   // under timerLock
    WaitingAudio& Early(bool isPacket) { return isPacket ? earlyPackets : earlyPcm; }
    AudioTrack encoding; // on the thread that sets the pace
  };

  Status Accepted() const { return parts.sink.LastStatus(Medium::Audio); }
  Status StatusOfMissingTrack(uint32_t track);
  std::optional<Stamp> StampInput(uint32_t track, double time, int64_t duration);
  Status Take(uint32_t track, PcmBytes pcm, const Stamp& stamp);
  void MixRest();
  void HoldBackFeeder();
  bool AwaitsFirstFrame() const;
  void EmptyQueue();
  void AudioWorkerThread();
  bool HasNextTick();
  void DeliverTick(const Stamp& stamp);
  bool CanTimerBegin(double now);
  void Deliver(uint32_t track, std::span<uint8_t> pcm, Stamp stamp);
  bool Admit(uint32_t track, Bytes audio, bool isPacket, const Stamp& stamp);
  void StampEarlyAudio(uint32_t track, bool isPacket, const Stamp* next); // of the audio behind it; null: there is none
  void Preview(uint32_t track, PcmBytes pcm, double time);

  const FeedFlags flags;
  const PcmFormat format;
  const uint32_t codec;
  const bool hasVideo;
  const FeedParts parts;
  PreviewOutput& preview;
  const VideoTrack& videoTrack;
  std::deque<Track> tracks;

  std::atomic<bool> hasLoggedMissingFormat = false;
  std::atomic<uint64_t> droppedBlocks = 0; // by feeders that may not wait
  EndedAudio endedAudio;
  std::atomic<bool> hasEnded = false; // The encoders must give out what they hold.
  std::atomic<bool> hasAwaitedVideo = false;

  FeedGate gate{parts.observer.Calls()}; // guards the converter, the mixers and the flag
  PcmConverter converter;
  bool hasLoggedAac = false;

  AudioQueue queue;
  Worker worker;

  std::mutex timerLock;             // It guards what waits for the timer in each track.
  bool timerHasBegun = false;       // on the timer's thread
  std::optional<double> waitsSince; // for audio, in seconds on its clock
  FeedTimer timer;
  bool skipsTicks = false; // The host has kept the latest one out.
};

} // namespace orva
