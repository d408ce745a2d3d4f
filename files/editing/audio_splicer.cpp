/*
 * The splicer holds one packet of the current piece in `next`, compares its place in the output
 * with the end of what is written, and then drops it, trims it or hands it to the sink. Begin must
 * come first. WriteUntil and EndAt then pull packets from the reader, and both end in Write.
 * `runStart` and `runSamples` outlast a piece, so the times run on across a seam.
 */
#include "files/editing/audio_splicer.h"

#include "core/audio/pcm.h"
#include "engine/containers/audio_framing.h"
#include "files/editing/video_cut.h"

namespace orva::editing {

AudioSplicer::AudioSplicer(PacketSink& sink, const FileDescription& formats)
    : sink(sink), format(formats.audioFormat), pcm(formats.audio) {}

void AudioSplicer::Begin(PacketReader* pieceReader, int64_t pieceShift, int64_t outputTime) {
  constexpr int64_t Margin = TicksPerSecond / 5; // This is more than a packet of any codec.
  reader = pieceReader;
  if (!reader) return next.reset();
  shift = pieceShift;
  pieceStart = outputTime;
  isAtSeam = true;
  // Reading starts 0.2 s early, so that packets that reach across the start can be seen.
  reader->Seek(outputTime - shift - Margin);
  next = reader->Read();
}

int64_t AudioSplicer::SamplesOf(const StoredPacket& packet) const {
  if (format == audio::Pcm) return int64_t(packet.data.size() / pcm.FrameBytes());
  const std::optional<AacCore> core = format == audio::AacAdts ? AacCore::ReadAdts(packet.data) : std::nullopt;
  return core ? core->FrameSamples(pcm.sampleRate) : audio::FrameSamples(format, pcm.sampleRate);
}

int64_t AudioSplicer::DurationOf(int64_t samples) const { return samples * TicksPerSecond / pcm.sampleRate; }

std::optional<int64_t> AudioSplicer::NextTime() const { return next ? std::optional(next->pts + shift) : std::nullopt; }

std::optional<int64_t> AudioSplicer::End() const {
  return runStart ? std::optional(*runStart + DurationOf(runSamples)) : std::nullopt;
}

Bytes AudioSplicer::PcmBefore(const StoredPacket& packet, int64_t outputTime) const {
  const int64_t span = outputTime - (packet.pts + shift);
  const size_t bytes = BytesIn(std::clamp<int64_t>(span, 0, DurationOf(SamplesOf(packet))), pcm);
  return packet.data.first(std::min(bytes, packet.data.size()));
}

void AudioSplicer::WriteUntil(int64_t outputTime) {
  const auto isDue = [&] {
    // A PCM packet is due when it ends by then, because EndAt can cut it. A coded packet is due
    // when its middle is reached: for 1000 ms, one of 20 ms at 985 ms is written and one at 995 ms
    // is not.
    return *NextTime() + DurationOf(SamplesOf(*next)) / (format == audio::Pcm ? 1 : 2) <= outputTime;
  };
  for (; next && isDue(); next = reader->Read()) Write(std::move(*next));
}

void AudioSplicer::EndAt(int64_t outputTime) {
  WriteUntil(outputTime);
  if (next && format == audio::Pcm) {
    next->data = PcmBefore(*next, outputTime);
    Write(std::move(*next));
  }
  next.reset();
}

void AudioSplicer::Write(StoredPacket packet) {
  const int64_t priming = DurationOf(audio::PrimingSamples(format));
  const int64_t tolerance = format == audio::Pcm ? 10 * Rounding : DurationOf(SamplesOf(packet)) / 2 + Rounding / 10;
  const std::optional<int64_t> end = End();
  // A file may begin with as much audio as its decoder needs to settle. Writers hide that part.
  const int64_t preRoll = DurationOf(audio::PreRollSamples(format, uint32_t(SamplesOf(packet))));
  const int64_t pieceFrom =
      pieceStart <= 0 ? pieceStart - preRoll - Rounding : std::max<int64_t>(0, pieceStart - tolerance) - tolerance;
  // A coded packet may overlap the written end by about half its length. With packets of 20 ms and
  // an end at 1000 ms, one at 985 ms is dropped and one at 995 ms follows on at 1000 ms.
  const int64_t earliest = end ? std::max(pieceFrom, *end - tolerance) : pieceFrom;
  int64_t time = packet.pts + shift;
  if (format != audio::Pcm && time < earliest) return;
  if (format == audio::Pcm && (isAtSeam || time < earliest)) {
    const size_t overlap = PcmBefore(packet, std::max(pieceStart, end.value_or(pieceStart))).size();
    packet.data = packet.data.subspan(overlap);
    time += DurationOf(int64_t(overlap / pcm.FrameBytes()));
  }
  // A PCM packet that lies wholly before the seam leaves `isAtSeam` true, so the next one is
  // trimmed too.
  if (packet.data.empty()) return;
  isAtSeam = false;
  if (!end || time > *end + tolerance) {
    runStart = time;
    runSamples = 0;
  }
  // The time comes from the sample count and not from the packet, so rounding doesn't add up.
  sink.PutAudio(0, PacketOf(packet.data, true, uint64_t(*End() + priming)), {});
  runSamples += SamplesOf(packet);
}

} // namespace orva::editing
