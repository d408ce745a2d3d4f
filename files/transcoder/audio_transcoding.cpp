/*
 * Places each decoded block by comparing its timestamp with End(), which follows from the count of
 * encoded samples; Encode moves that count for sound and silence alike.
 */
#include "files/transcoder/audio_transcoding.h"

namespace orva {

void AudioTranscoding::EncodeUntil(int64_t time) {
  // Timestamps jitter even when the audio itself is continuous.
  constexpr int64_t LargestJitter = TicksPerSecond / 100;
  const int64_t oneSample = TicksPerSecond / format.sampleRate + 1;
  while (End() < time) {
    const std::optional<int64_t> next = reader.NextTime();
    // Without a next block the gap reaches beyond `time`, so silence fills the rest.
    const int64_t gap = (next ? *next - origin : time + TicksPerSecond) - End();
    // At the start or after silence, a block must fit to about one sample; once audio runs, 10 ms
    // are ignored.
    const int64_t tolerance = isRunning ? LargestJitter : oneSample;
    if (gap > tolerance) {
      EncodeSilence(std::min(gap, time - End()));
      continue;
    }
    const PcmBytes pcm = reader.Take();
    // A block that starts 15 ms early loses its first 15 ms.
    const size_t overlap = gap < -tolerance ? BytesIn(std::min(-gap, DurationOf(pcm.size(), format)), format) : 0;
    Encode(pcm.subspan(std::min(overlap, pcm.size())));
    isRunning = overlap < pcm.size();
  }
}

void AudioTranscoding::Encode(PcmBytes pcm) {
  encoding.Encode(pcm, {.time = uint64_t(End()), .section = 1});
  samples += int64_t(pcm.size() / format.FrameBytes());
}

// This encodes at least one sample, and at most the size of the array.
void AudioTranscoding::EncodeSilence(int64_t duration) {
  static constexpr uint8_t Silence[4096] = {};
  const size_t bytes = BytesIn(std::min(duration, TicksPerSecond), format);
  Encode(PcmBytes(Silence).first(WholeFrames(uint32_t(std::min(bytes, sizeof Silence)), format)));
  isRunning = false;
}

} // namespace orva
