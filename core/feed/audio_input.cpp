#include "core/feed/audio_input.h"

#include <algorithm>

namespace orva {
namespace {

constexpr uint32_t TimerBlockBytes = 4096;
constexpr size_t TimerHeadStartBytes = 16384; // evens out the feeder's jitter
constexpr size_t BacklogSeconds = 2;

} // namespace

AudioInput::AudioInput(const RecordSettings& settings, const RecorderParts& parts, Timeline& timeline,
                       RecordOutput& output, PreviewOutput& preview, const VideoTrack& videoTrack)
    : flags(settings.flags),
      format(settings.audio.format),
      isPcm(settings.audio.encoderFormat == audio::Pcm),
      hasVideo(settings.HasVideo()),
      parts(parts),
      timeline(timeline),
      output(output),
      preview(preview),
      videoTrack(videoTrack),
      queue(BacklogSeconds * BytesPerSecond(format) * settings.Tracks()),
      timer(timeline) {
  for (uint32_t track = 0; track < settings.Tracks(); ++track)
    tracks.emplace_back(track, settings, output, parts.callbacks.record);
}

bool AudioInput::OpenEncoders() {
  return std::ranges::all_of(tracks, [](Track& track) { return track.encoding.OpenEncoder(); });
}

bool AudioInput::Start() {
  if (tracks.empty() || flags.HasAny(ORVA_RECORD_ON_FEEDING_THREAD)) return true;
  if (flags.HasAny(ORVA_RECORD_AUDIO_TIMER))
    return timer.Start(WholeFrames(TimerBlockBytes, format), BytesPerSecond(format),
                       [this](double time, double arrivalTime) { AudioMediaTimerCallback(time, arrivalTime); });
  worker.Start("orva-rec-audio", [this] { AudioWorkerThread(); });
  return true;
}

void AudioInput::Stop() {
  timer.Stop();
  gate.Close();
  worker.Stop();
  EmptyQueue();
  for (Track& track : tracks) track.encoding.Close();
}

// ---- On the feeding thread

// A recording without audio drops what it is fed; one with audio refuses a track that it does not have.
uint32_t AudioInput::StatusOfMissingTrack() const { return tracks.empty() ? status::Success : status::InvalidArgument; }

uint32_t AudioInput::FeedPcm(PcmBytes pcm, const PcmFormat* pcmFormat, double time) {
  if (tracks.empty()) return status::Success;
  const uint32_t result = gate.Pass([&]() -> uint32_t {
    if (const uint32_t failure = converter.Convert(&pcm, pcmFormat ? *pcmFormat : format, format)) return failure;
    Take(0, pcm, time);
    return status::Success;
  });
  HoldBackFeeder();
  return result;
}

uint32_t AudioInput::FeedMixingInput(uint32_t track, uint32_t input, PcmBytes pcm, const PcmFormat* pcmFormat) {
  if (track >= tracks.size()) return StatusOfMissingTrack();
  if (timeline.IsPaused()) return status::Success;
  return gate.Pass([&] { return tracks[track].mixer.Add(input, pcm, pcmFormat ? *pcmFormat : format); });
}

uint32_t AudioInput::Mix(uint32_t track, bool keepInSync, double time) {
  if (track >= tracks.size() || timeline.IsPaused()) return status::Success;
  const uint32_t result = gate.Pass([&] {
    AudioMixer& mixer = tracks[track].mixer;
    if (keepInSync) mixer.KeepInSync();
    Take(track, mixer.Mix(), time);
    return status::Success;
  });
  HoldBackFeeder();
  return result;
}

void AudioInput::Take(uint32_t track, PcmBytes pcm, double time) {
  if (pcm.empty()) return;
  const std::optional<Stamp> stamp = timeline.StampAudio(track, time, DurationOf(pcm.size(), format));
  if (!stamp) return;
  if (!flags.HasAny(ORVA_RECORD_AUDIO_TIMER)) {
    queue.Put(track, pcm, *stamp);
    if (flags.HasAny(ORVA_RECORD_ON_FEEDING_THREAD))
      AudioWorkerThread();
    else
      worker.Wake();
  } else if (stamp->IsForOutput()) {
    timer.NoteInput(*stamp);
    const std::lock_guard guard(timerLock);
    tracks[track].forTimer.Append(pcm, format);
  }
}

// Outside the gate, and never in a callback: the worker may be waiting at the gate, or be this very thread.
void AudioInput::HoldBackFeeder() {
  if (!CallbackScope::IsInsideAny()) queue.WaitWhileBacklog();
}

uint32_t AudioInput::FeedCompressed(uint32_t track, std::span<const uint8_t> packet, double time) {
  if (track >= tracks.size()) return StatusOfMissingTrack();
  return gate.Pass([&] {
    const std::optional<Stamp> stamp = timeline.StampAudio(track, time, isPcm ? DurationOf(packet.size(), format) : 0);
    if (stamp) WriteCompressedAudio(track, packet, *stamp);
    return status::Success;
  });
}

void AudioInput::WriteCompressedAudio(uint32_t track, std::span<const uint8_t> packet, const Stamp& stamp) {
  if (flags.Records() && stamp.IsForOutput()) output.WriteAudio(track, packet, stamp);
  if (track != 0 || !flags.Previews()) return;
  const PcmBytes pcm = isPcm ? packet : preview.DecodeAudio(packet);
  if (!pcm.empty()) Preview(0, pcm, stamp.hostTime);
}

// ---- On the thread that sets the pace

// A file begins with its first frame, which takes longer to encode than the audio that was fed after it.
bool AudioInput::AwaitsFirstFrame() const {
  return hasVideo && flags.Records() && !videoTrack.IsUnderWay() && timeline.HasBegun();
}

void AudioInput::AudioWorkerThread() {
  if (!AwaitsFirstFrame() || queue.HasBacklog()) EmptyQueue();
}

void AudioInput::EmptyQueue() {
  queue.Empty([this](uint32_t track, std::span<uint8_t> pcm, const Stamp& stamp) { Deliver(track, pcm, stamp); });
}

bool AudioInput::HaveAllTracksFilled() {
  const std::lock_guard guard(timerLock);
  return std::ranges::all_of(tracks, [](Track& track) { return track.forTimer.Held().size() >= TimerHeadStartBytes; });
}

void AudioInput::AudioMediaTimerCallback(double time, double arrivalTime) {
  const bool isSkipped = parts.callbacks.Call(parts.callbacks.audioTimer, time, arrivalTime);
  timerHasBegun = timerHasBegun || (!isSkipped && HaveAllTracksFilled() && !AwaitsFirstFrame());
  const std::optional<Stamp> stamp = timerHasBegun ? timer.StampTick() : std::nullopt;
  if (!stamp || isSkipped) return;

  std::array<uint8_t, TimerBlockBytes> memory;
  const std::span block = std::span(memory).first(WholeFrames(TimerBlockBytes, format));
  for (uint32_t number = 0; number < tracks.size(); ++number) {
    std::unique_lock guard(timerLock);
    PcmStore& store = tracks[number].forTimer;
    if (store.Held().size() >= block.size()) {
      std::ranges::copy(store.Held().first(block.size()), block.begin());
      store.DropFirst(block.size());
    } else {
      std::ranges::fill(block, SilenceByte(format));
    }
    guard.unlock();
    Deliver(number, block, *stamp);
  }
}

void AudioInput::Deliver(uint32_t track, std::span<uint8_t> pcm, const Stamp& stamp) {
  AudioTrack& encoding = tracks[track].encoding;
  if (parts.noiseRemoval) encoding.RemoveNoise(pcm);
  if (flags.Records() && stamp.IsForOutput()) encoding.EncodeAudio(pcm, stamp);
  if (flags.Previews()) Preview(track, pcm, stamp.hostTime);
}

void AudioInput::Preview(uint32_t track, PcmBytes pcm, double time) {
  const RecorderCallbacks& callbacks = parts.callbacks;
  if (callbacks.OfferAudio(callbacks.audioDecoderMx, callbacks.audioDecoder, track, time, pcm) || track != 0) return;
  callbacks.Offer(callbacks.audioDisplay, time, pcm);
  preview.Play(pcm);
}

} // namespace orva
