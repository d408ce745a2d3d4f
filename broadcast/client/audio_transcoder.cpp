#include "broadcast/client/audio_transcoder.h"

namespace orva::client {

bool AudioTranscoder::Open(uint32_t fromFormat, uint32_t toFormat) {
  constexpr uint32_t UsualBitRate = 0;
  if (fromFormat != audio::Pcm && !decoder.emplace().Open(fromFormat, format)) return false;
  if (toFormat == audio::Pcm) return true;
  const auto& [channels, bitsPerSample, sampleRate] = format;
  const bool isOpen =
      encoder.Create({.format = {.channels = channels, .bitsPerSample = bitsPerSample, .sampleRate = sampleRate},
                      .audio = {toFormat, UsualBitRate}});
  if (!isOpen) return false;
  encoder.Run();
  return encoder.HasAudio();
}

void AudioTranscoder::Transcode(Bytes packet, const Stamp& stamp) {
  encoding.Encode(decoder ? decoder->Decode(packet) : packet, stamp);
}

} // namespace orva::client
