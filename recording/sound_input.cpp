/*
 * Takes the sound of one record from the host's threads to the encoders and the preview. PCM is
 * converted or mixed inside the gate, stamped in Take, and put into the shared queue or, with a
 * timer, into a store for each track. From there the feeding thread, the worker or a tick of the
 * timer passes it to Deliver, which encodes and previews it. Sound that is already compressed
 * skips all this and is written by the thread that feeds it.
 */
#include "recording/sound_input.h"

#include <algorithm>

namespace orva {
namespace {

// This is an upper bound, cut to whole frames. Frames of 4 bytes fill it with 1024, about 21 ms at
// 48 kHz; frames of 6 bytes give 682, or 4092 bytes.
constexpr uint32_t TimerBlockBytes = 4096;
constexpr size_t TimerHeadStartBytes = 16384; // evens out the feeder's jitter
constexpr size_t BacklogSeconds = 2;

} // namespace

SoundInput::SoundInput(const RecordSettings& settings, const RecorderParts& parts, TimeLine& timeLine,
                       RecordOutput& output, PreviewOutput& preview, const VideoTrack& pictures)
    : flags(settings.flags),
      format(settings.audio.format),
      isPcm(settings.audio.encoderFormat == audio::Pcm),
      hasPictures(settings.HasVideo()),
      parts(parts),
      timeLine(timeLine),
      output(output),
      preview(preview),
      pictures(pictures),
      queue(BacklogSeconds * BytesPerSecond(format) * settings.Tracks()),
      timer(timeLine) {
  for (uint32_t track = 0; track < settings.Tracks(); ++track)
    tracks.emplace_back(track, settings, output, parts.callbacks.record);
}

bool SoundInput::OpenEncoders() {
  return std::ranges::all_of(tracks, [](Track& track) { return track.encoding.OpenEncoder(); });
}

bool SoundInput::Start() {
  // Without tracks there is nothing to pace, and on the feeding thread Take does the worker's job
  // itself, so no thread is started.
  if (tracks.empty() || flags.HasAny(ORVA_RECORD_ON_FEEDING_THREAD)) return true;
  if (flags.HasAny(ORVA_RECORD_AUDIO_TIMER))
    return timer.Start(WholeFrames(TimerBlockBytes, format), BytesPerSecond(format),
                       [this](double time, double arrivalTime) { AudioMediaTimerCallback(time, arrivalTime); });
  worker.Start("orva-rec-sound", [this] { AudioWorkerThread(); });
  return true;
}

// The order matters. The timer stops and the gate shuts out new sound before the worker ends; what
// is left in the queue is then delivered on this thread, without waiting for a first picture. The
// encoders close last, because that delivery still uses them.
void SoundInput::Stop() {
  timer.Stop();
  gate.Close();
  worker.Stop();
  EmptyQueue();
  for (Track& track : tracks) track.encoding.Close();
}

// ---- On the feeding thread

// A record without sound drops what it is fed; one with sound has just the tracks that it was given.
uint32_t SoundInput::StatusOfMissingTrack() const { return tracks.empty() ? status::Success : status::InvalidArgument; }

uint32_t SoundInput::FeedPcm(PcmBytes pcm, const PcmFormat* pcmFormat, double time) {
  if (tracks.empty()) return status::Success;
  const uint32_t result = gate.Pass([&] {
    // Convert changes `pcm` itself, and the converter is shared by all feeding threads. Take
    // therefore has to use the result within the same pass of the gate.
    if (const uint32_t failure = converter.Convert(&pcm, pcmFormat ? *pcmFormat : format, format)) return failure;
    Take(0, pcm, time);
    return status::Success;
  });
  HoldBackFeeder();
  return result;
}

uint32_t SoundInput::FeedMixingInput(uint32_t track, uint32_t input, PcmBytes pcm, const PcmFormat* pcmFormat) {
  if (track >= tracks.size()) return StatusOfMissingTrack();
  // Inputs fed during a pause are dropped; otherwise they would pile up in the mixer and be heard
  // after it.
  if (timeLine.IsPaused()) return status::Success;
  return gate.Pass([&] { return tracks[track].mixer.Add(input, pcm, pcmFormat ? *pcmFormat : format); });
}

uint32_t SoundInput::Mix(uint32_t track, bool keepInStep, double time) {
  if (track >= tracks.size() || timeLine.IsPaused()) return status::Success;
  const uint32_t result = gate.Pass([&] {
    SoundMixer& mixer = tracks[track].mixer;
    if (keepInStep) mixer.KeepInStep();
    Take(track, mixer.Mix(), time);
    return status::Success;
  });
  HoldBackFeeder();
  return result;
}

void SoundInput::Take(uint32_t track, PcmBytes pcm, double time) {
  if (pcm.empty()) return;
  const std::optional<Stamp> stamp = timeLine.StampSound(track, time, DurationOf(pcm.size(), format));
  // Sound without a stamp is dropped, and the feeder still gets Success.
  if (!stamp) return;
  if (!flags.HasAny(ORVA_RECORD_AUDIO_TIMER)) {
    queue.Put(track, pcm, *stamp);
    if (flags.HasAny(ORVA_RECORD_ON_FEEDING_THREAD))
      AudioWorkerThread();
    else
      worker.Wake();
  } else if (stamp->IsForOutput()) {
    // With a timer, only sound for the output is kept. The store is shared with the timer's
    // thread, hence the lock.
    timer.NoteInput(*stamp);
    const std::lock_guard guard(timerLock);
    tracks[track].forTimer.Append(pcm, format);
  }
}

// Outside the gate, and never in a callback: the worker may be waiting at the gate, or be this very thread.
void SoundInput::HoldBackFeeder() {
  if (!CallbackScope::IsInsideAny()) queue.WaitWhileBacklog();
}

uint32_t SoundInput::FeedCompressed(uint32_t track, std::span<const uint8_t> sample, double time) {
  if (track >= tracks.size()) return StatusOfMissingTrack();
  return gate.Pass([&] {
    // The length of PCM follows from its size. That of compressed sound does not, so 0 is passed.
    const std::optional<Stamp> stamp = timeLine.StampSound(track, time, isPcm ? DurationOf(sample.size(), format) : 0);
    if (stamp) WriteCompressedAudio(track, sample, *stamp);
    return status::Success;
  });
}

void SoundInput::WriteCompressedAudio(uint32_t track, std::span<const uint8_t> sample, const Stamp& stamp) {
  if (flags.Records() && stamp.IsForOutput()) output.WriteSound(track, sample, stamp);
  // Only the first track is previewed here. PCM is used as it is, and other formats are decoded
  // first, which may yield nothing.
  if (track != 0 || !flags.Previews()) return;
  const PcmBytes pcm = isPcm ? sample : preview.DecodeAudio(sample);
  if (!pcm.empty()) Preview(0, pcm, stamp.hostTime);
}

// ---- On the thread that sets the pace

// A file begins with its first picture, which takes longer to encode than the sound that was fed after it.
bool SoundInput::AwaitsFirstPicture() const {
  return hasPictures && flags.Records() && !pictures.IsUnderWay() && timeLine.HasBegun();
}

void SoundInput::AudioWorkerThread() {
  // A backlog ends the wait for the first picture. Otherwise a feeder held back by the full queue
  // might wait for a picture that it has yet to feed itself.
  if (!AwaitsFirstPicture() || queue.HasBacklog()) EmptyQueue();
}

void SoundInput::EmptyQueue() {
  queue.Empty([this](uint32_t track, std::span<uint8_t> pcm, const Stamp& stamp) { Deliver(track, pcm, stamp); });
}

bool SoundInput::HaveAllTracksFilled() {
  const std::lock_guard guard(timerLock);
  // Every track needs its head start, which is four full blocks of 4096 bytes, since one tick
  // takes a block from each of them.
  return std::ranges::all_of(tracks, [](Track& track) { return track.forTimer.Held().size() >= TimerHeadStartBytes; });
}

void SoundInput::AudioMediaTimerCallback(double time, double arrivalTime) {
  const bool isSkipped = parts.callbacks.Call(parts.callbacks.audioTimer, time, arrivalTime);
  // Once set, this stays set: a track that runs short later gets silence instead of a new wait.
  timerHasBegun = timerHasBegun || (!isSkipped && HaveAllTracksFilled() && !AwaitsFirstPicture());
  // After the beginning, a tick that the host skips is stamped too, and only its sound is left
  // out.
  const std::optional<Stamp> stamp = timerHasBegun ? timer.StampTick() : std::nullopt;
  if (!stamp || isSkipped) return;

  std::array<uint8_t, TimerBlockBytes> memory;
  const std::span block = std::span(memory).first(WholeFrames(TimerBlockBytes, format));
  for (uint32_t number = 0; number < tracks.size(); ++number) {
    std::unique_lock guard(timerLock);
    PcmStore& store = tracks[number].forTimer;
    // A store with less than a block is not touched. With 3000 of 4096 bytes held, this tick
    // delivers silence, and the 3000 bytes wait for the next one.
    if (store.Held().size() >= block.size()) {
      std::ranges::copy(store.Held().first(block.size()), block.begin());
      store.DropFirst(block.size());
    } else {
      std::ranges::fill(block, SilenceByte(format));
    }
    // Encoding may take long, and feeders need this lock to append their sound.
    guard.unlock();
    Deliver(number, block, *stamp);
  }
}

void SoundInput::Deliver(uint32_t track, std::span<uint8_t> pcm, const Stamp& stamp) {
  SoundTrack& encoding = tracks[track].encoding;
  // The noise is removed in place, so the file and the preview both get the result.
  if (parts.noiseRemoval) encoding.RemoveNoise(pcm);
  if (flags.Records() && stamp.IsForOutput()) encoding.EncodeAudio(pcm, stamp);
  if (flags.Previews()) Preview(track, pcm, stamp.hostTime);
}

void SoundInput::Preview(uint32_t track, PcmBytes pcm, double time) {
  const RecorderCallbacks& callbacks = parts.callbacks;
  // Each track is offered to the host's decoder callbacks. If they take the sound, it is neither
  // displayed nor played, and of the rest only track 0 is.
  if (callbacks.OfferSound(callbacks.audioDecoderMx, callbacks.audioDecoder, track, time, pcm) || track != 0) return;
  callbacks.Offer(callbacks.audioDisplay, time, pcm);
  preview.Play(pcm);
}

} // namespace orva
