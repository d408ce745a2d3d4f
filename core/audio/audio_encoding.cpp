#include "core/audio/audio_encoding.h"

#include "core/runtime/log.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace orva {

void AudioEncoding::Encode(PcmBytes pcm, const Stamp& stamp) {
  if (gaps == Gaps::MayBeStalls)
    late.Push(pcm, stamp, DurationOf(pcm.size(), format));
  else
    EncodeInSync(pcm, stamp);
}

void AudioEncoding::EncodeInSync(PcmBytes pcm, Stamp stamp) {
  const size_t lead = BytesIn(sink.LeadOf(stamp), format);
  if (lead >= pcm.size()) return;
  pcm = pcm.subspan(lead);
  stamp = stamp.Later(DurationOf(lead, format));
  if (end.IsForOutput()) CloseSeam(TakeGapBefore(stamp), &pcm, &stamp);
  if (pcm.empty()) return;
  const int64_t gap = end.IsForOutput() ? int64_t(stamp.time - end.time) : 0;
  if (gap > (gaps == Gaps::MayBeStalls ? Jitter : WidestSeam)) FillFrame(gap);
  const int64_t counted = framesEncoded * TicksPerSecond / format.sampleRate;
  if (const std::optional<AudioBalance> balance = sink.ReadAudioBalance())
    CompareCounts(*balance, encoder.AudioFrameBytes() ? encoder.AudioFrameBytes() : pcm.size());
  else if (followsStamps)
    clock.Compare(int64_t(stamp.time), int64_t(stamp.time) - counted);
  // Audio that runs on doesn't jitter, only the times of its arrival do.
  if (stamp.isArrival && gaps == Gaps::MayBeStalls && std::abs(gap) <= Jitter) stamp = stamp.Later(-gap);
  EncodeBlocks(clock.Stretch(format, stretcher.Apply(format, pcm)), stamp);
}

// Returns the gap that is to be closed now. The jitter of a sender's stamps adds up to 0, while losses add up.
int64_t AudioEncoding::TakeGapBefore(const Stamp& stamp) {
  constexpr int64_t Unnoticed = 3 * TicksPerSecond / 100;
  const int64_t gap = int64_t(stamp.time - end.time);
  if (stamp.section != end.section) return lost = 0, gap;
  if (gaps != Gaps::AreLosses || std::abs(gap) > WidestSeam) return lost = 0;
  lost += gap;
  return lost > Unnoticed ? std::exchange(lost, 0) : 0;
}

// After a pause the first block rarely starts exactly where the last one ended. Players count samples, so every gap or
// overlap would shift audio against video permanently. So gaps are filled with silence, and overlaps are cut.
void AudioEncoding::CloseSeam(int64_t gap, PcmBytes* pcm, Stamp* stamp) {
  if (gap > WidestSeam || gap < -SameClock) return;
  const size_t bytes = BytesIn(std::abs(gap), format);
  if (gap >= 0) return EncodeSilence(bytes, *stamp);
  *pcm = pcm->subspan(std::min(bytes, pcm->size()));
  *stamp = stamp->At(end.time);
}

// A gap that stays open must not lie within a frame.
void AudioEncoding::FillFrame(int64_t gap) {
  const size_t frame = encoder.AudioFrameBytes();
  const size_t begun = frame ? size_t(framesEncoded) * format.FrameBytes() % frame : 0;
  if (begun && DurationOf(frame - begun, format) <= gap) EncodeSilence(frame - begun, end);
}

void AudioEncoding::EncodeSilence(size_t bytes, const Stamp& stamp) {
  std::array<uint8_t, 4096> silence;
  silence.fill(SilenceByte(format));
  const size_t most = WholeFrames(silence.size(), format);
  for (size_t done = 0; done < bytes; done += most)
    EncodeBlocks(PcmBytes(silence).first(std::min(most, bytes - done)), stamp.At(end.time));
}

// Audio of a sound card that runs fast or slow would drift away from the video, wherever times are derived from the
// count of samples: by the recording or by players. Where the clocks agree, no sample is touched.
void AudioEncoding::CompareCounts(const AudioBalance& balance, size_t blockBytes) {
  if (balance.videoSeconds <= balancedAt) return;
  balancedAt = balance.videoSeconds;
  const int64_t difference = int64_t(balance.writtenBytes - balance.dueBytes);
  if (!driftBase) driftBase = difference;
  const double surplus = double(difference - *driftBase) / BytesPerSecond(format);
  const int64_t missing = drift.Measure(SecondsToTicks(balance.videoSeconds), -int64_t(surplus * TicksPerSecond));
  const bool isNoticed = std::abs(missing) > DurationOf(blockBytes, format);
  stretcher.MakeUpFor(isNoticed ? TicksToSeconds(missing) : 0, StampFollower::Settling);
  if (isNoticed)
    WriteLog("CH%02d, %s: %f, n_theory_times = %lld, n_theory_bytes = %lld, base = %lld, diff = %lld", logNumber,
             missing < 0 ? "L" : "B", balance.videoSeconds, balance.dueBytes, balance.writtenBytes, *driftBase,
             difference);
}

// The encoder returns at most one frame for each call, so it gets no more than one frame's worth at a time. PCM has no
// frames, but the queue of a file could not hold a whole piece of music as one packet.
void AudioEncoding::EncodeBlocks(PcmBytes pcm, Stamp start) {
  const size_t blockBytes = encoder.AudioFrameBytes() ? encoder.AudioFrameBytes() : BytesPerSecond(format);
  end = start.Later(DurationOf(pcm.size(), format));
  framesEncoded += int64_t(pcm.size() / format.FrameBytes());
  for (size_t done = 0; done < pcm.size(); done += blockBytes) {
    const PcmBytes block = pcm.subspan(done, std::min(blockBytes, pcm.size() - done));
    const uint64_t time = start.Later(DurationOf(done, format)).time;
    Packet packet;
    if (encoder.EncodeAudio(block.data(), uint32_t(block.size()), time, &packet))
      PutWithStamp(packet);
    else
      sink.OnAudioFailure();
  }
}

void AudioEncoding::Flush() {
  constexpr size_t MostHeld = 3;
  late.Flush();
  if (!encoder.AudioFrameBytes() || !end.IsForOutput()) return;
  EncodeSilence(MostHeld * encoder.AudioFrameBytes(), end);
}

void AudioEncoding::Drain() {
  late.Flush();
  for (Packet packet; encoder.HasAudio() && encoder.DrainAudio(&packet);) PutWithStamp(packet);
}

void AudioEncoding::PutWithStamp(const Packet& packet) {
  if (packet.length) sink.OnEncodedAudio(packet, end.At(packet.pts));
}

} // namespace orva
