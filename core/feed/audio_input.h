// AudioInput: converts and mixes the audio that the host feeds, and passes it to the tracks and the preview: on the
// feeding thread, on a worker, or block by block on timer ticks. No accepted audio is lost unless a timer sets the
// pace.
#pragma once

#include "core/feed/feed_gate.h"
#include "core/audio/audio_mixer.h"
#include "core/audio/audio_queue.h"
#include "core/feed/worker.h"
#include "core/feed/feed_timer.h"
#include "recording/recorder_parts.h"
#include "core/feed/audio_track.h"
#include "core/feed/video_track.h"

#include <deque>

namespace orva {

class AudioInput {
 public:
  AudioInput(const RecordSettings& settings, const RecorderParts& parts, Timeline& timeline, RecordOutput& output,
             PreviewOutput& preview, const VideoTrack& videoTrack);

  bool OpenEncoders();
  bool Start(); // false: there is no timer
  // Waits until all audio that was taken has gone on, and closes the tracks.
  void Stop();
  // The audio that has waited for the first frame may go on.
  void Wake() { worker.Wake(); }

  // Status codes, for the host's threads. A format of null is the recording's own.
  uint32_t FeedPcm(PcmBytes pcm, const PcmFormat* pcmFormat, double time);
  uint32_t FeedMixingInput(uint32_t track, uint32_t input, PcmBytes pcm, const PcmFormat* pcmFormat);
  uint32_t Mix(uint32_t track, bool keepInSync, double time);
  uint32_t FeedCompressed(uint32_t track, std::span<const uint8_t> packet, double time);

 private:
  struct Track {
    Track(uint32_t number, const RecordSettings& settings, RecordOutput& output, uint32_t record)
        : mixer(settings.audio.format), encoding(number, settings, output, record) {}
    AudioMixer mixer;    // under the gate
    PcmStore forTimer;   // under timerLock
    AudioTrack encoding; // on the thread that sets the pace
  };

  uint32_t StatusOfMissingTrack() const;
  void Take(uint32_t track, PcmBytes pcm, double time);
  void HoldBackFeeder();
  void WriteCompressedAudio(uint32_t track, std::span<const uint8_t> packet, const Stamp& stamp);
  bool AwaitsFirstFrame() const;
  void EmptyQueue();
  void AudioWorkerThread();
  void AudioMediaTimerCallback(double time, double arrivalTime);
  bool HaveAllTracksFilled();
  void Deliver(uint32_t track, std::span<uint8_t> pcm, const Stamp& stamp);
  void Preview(uint32_t track, PcmBytes pcm, double time);

  const RecordFlags flags;
  const PcmFormat format;
  const bool isPcm, hasVideo;
  const RecorderParts parts;
  Timeline& timeline;
  RecordOutput& output;
  PreviewOutput& preview;
  const VideoTrack& videoTrack;
  std::deque<Track> tracks;

  FeedGate gate; // guards the converter and the mixers
  PcmConverter converter;

  AudioQueue queue;
  Worker worker;

  std::mutex timerLock;
  bool timerHasBegun = false; // on the timer's thread
  RecordTimer timer;
};

} // namespace orva
