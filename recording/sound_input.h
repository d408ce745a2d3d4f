// SoundInput: takes the sound that the host feeds to one record, converts and mixes it, and hands it to the tracks and
// the preview: on the feeding thread, on a worker, or block by block on the ticks of a timer. Unless a timer sets the
// pace, all sound that is taken gets there.
#pragma once

#include "core/media/feed_gate.h"
#include "core/media/sound_mixer.h"
#include "core/media/sound_queue.h"
#include "core/media/worker.h"
#include "recording/record_timer.h"
#include "recording/recorder_parts.h"
#include "recording/sound_track.h"
#include "recording/video_track.h"

#include <deque>

namespace orva {

class SoundInput {
 public:
  SoundInput(const RecordSettings& settings, const RecorderParts& parts, TimeLine& timeLine, RecordOutput& output,
             PreviewOutput& preview, const VideoTrack& pictures);

  bool OpenEncoders();
  bool Start(); // false: there is no timer
  // Waits until all sound that was taken has gone on, and closes the tracks.
  void Stop();
  // The sound that has waited for the first picture may go on.
  void Wake() { worker.Wake(); }

  // Status codes, for the host's threads. A format of null is the record's own.
  uint32_t FeedPcm(PcmBytes pcm, const PcmFormat* pcmFormat, double time);
  uint32_t FeedMixingInput(uint32_t track, uint32_t input, PcmBytes pcm, const PcmFormat* pcmFormat);
  uint32_t Mix(uint32_t track, bool keepInStep, double time);
  uint32_t FeedCompressed(uint32_t track, std::span<const uint8_t> sample, double time);

 private:
  struct Track {
    Track(uint32_t number, const RecordSettings& settings, RecordOutput& output, uint32_t record)
        : mixer(settings.audio.format), encoding(number, settings, output, record) {}
    SoundMixer mixer;    // under the gate
    PcmStore forTimer;   // under timerLock
    SoundTrack encoding; // on the thread that sets the pace
  };

  uint32_t StatusOfMissingTrack() const;
  void Take(uint32_t track, PcmBytes pcm, double time);
  void HoldBackFeeder();
  void WriteCompressedAudio(uint32_t track, std::span<const uint8_t> sample, const Stamp& stamp);
  bool AwaitsFirstPicture() const;
  void EmptyQueue();
  void AudioWorkerThread();
  void AudioMediaTimerCallback(double time, double arrivalTime);
  bool HaveAllTracksFilled();
  void Deliver(uint32_t track, std::span<uint8_t> pcm, const Stamp& stamp);
  void Preview(uint32_t track, PcmBytes pcm, double time);

  const RecordFlags flags;
  const PcmFormat format;
  const bool isPcm, hasPictures;
  const RecorderParts parts;
  TimeLine& timeLine;
  RecordOutput& output;
  PreviewOutput& preview;
  const VideoTrack& pictures;
  std::deque<Track> tracks;

  FeedGate gate; // guards the converter and the mixers
  PcmConverter converter;

  SoundQueue queue;
  Worker worker;

  std::mutex timerLock;
  bool timerHasBegun = false; // on the timer's thread
  RecordTimer timer;
};

} // namespace orva
