#include "core/media/sound_encoding.h"

#include "core/log.h"

#include <algorithm>
#include <cstdlib>

namespace orva {

void SoundEncoding::Encode(PcmBytes pcm, Stamp stamp) {
  if (end.IsForOutput() && stamp.stretch != end.stretch) CloseSeam(&pcm, &stamp);
  if (pcm.empty()) return;

  const size_t step = DriftStepBytes(format);
  const size_t blockBytes = encoder.AudioFrameBytes() ? encoder.AudioFrameBytes() : pcm.size();
  const Drift drift = pcm.size() > step ? MeasureDrift(blockBytes) : Drift::None;
  EncodeBlocks(drift == Drift::Ahead ? pcm.first(pcm.size() - step) : pcm, stamp);
  if (drift == Drift::Behind) EncodeBlocks(pcm.last(step), end);
}

// After a pause the first block seldom begins just where the last one ended. Players go by the samples, so each such
// gap or overlap would move the sound against the picture for good: a gap is filled with silence, an overlap cut off.
void SoundEncoding::CloseSeam(PcmBytes* pcm, Stamp* stamp) {
  constexpr int64_t WidestSeam = Stamp::Second / 2;
  const int64_t gap = int64_t(stamp->time - end.time);
  if (std::abs(gap) > WidestSeam) return;
  const size_t bytes = BytesIn(std::abs(gap), format);
  if (gap < 0) {
    *pcm = pcm->subspan(std::min(bytes, pcm->size()));
    *stamp = stamp->At(end.time);
    return;
  }
  std::array<uint8_t, 4096> silence;
  silence.fill(SilenceByte(format));
  const size_t most = WholeFrames(silence.size(), format);
  for (size_t done = 0; done < bytes; done += most)
    EncodeBlocks(PcmBytes(silence).first(std::min(most, bytes - done)), stamp->At(end.time));
}

// Where both streams take their times from counts, a sound card that runs fast or slow would drift away from the
// pictures.
SoundEncoding::Drift SoundEncoding::MeasureDrift(size_t blockBytes) {
  constexpr double SettlingSeconds = 3;
  const std::optional<SoundBalance> balance = output.ReadSoundBalance();
  if (!balance || balance->videoSeconds <= SettlingSeconds) return Drift::None;
  const int64_t difference = int64_t(balance->writtenBytes - balance->dueBytes);
  if (!driftBase) driftBase = difference;
  if (std::abs(difference - *driftBase) <= int64_t(blockBytes)) return Drift::None;
  const bool isAhead = difference > *driftBase;
  WriteLog("CH%02d, %s: %f, n_theory_times = %lld, n_theory_bytes = %lld, base = %lld, diff = %lld", record,
           isAhead ? "L" : "B", balance->videoSeconds, balance->dueBytes, balance->writtenBytes, *driftBase,
           difference);
  return isAhead ? Drift::Ahead : Drift::Behind;
}

// The encoder gives one frame a call at most, so it gets no more than one frame's worth at a time.
void SoundEncoding::EncodeBlocks(PcmBytes pcm, Stamp start) {
  const size_t blockBytes = encoder.AudioFrameBytes() ? encoder.AudioFrameBytes() : pcm.size();
  end = start.Later(DurationOf(pcm.size(), format));
  for (size_t done = 0; done < pcm.size(); done += blockBytes) {
    const PcmBytes block = pcm.subspan(done, std::min(blockBytes, pcm.size() - done));
    const uint64_t time = start.Later(DurationOf(done, format)).time;
    EncodedSample sample;
    if (encoder.EncodeAudio(block.data(), uint32_t(block.size()), time, &sample))
      Write(sample);
    else
      output.OnSoundFailure();
  }
}

void SoundEncoding::Drain() {
  for (EncodedSample sample; encoder.HasAudio() && encoder.DrainAudio(&sample);) Write(sample);
}

void SoundEncoding::Write(const EncodedSample& sample) {
  if (sample.length) output.WriteEncodedSound(sample, end.At(sample.presentationTime));
}

} // namespace orva
