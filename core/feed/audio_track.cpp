#include "core/feed/audio_track.h"

#include "core/api/failure.h"

namespace orva {

AudioTrack::AudioTrack(uint32_t number, const FeedSettings& settings, const FeedParts& parts)
    : number(number),
      properties(settings.audio),
      parts(parts),
      encoding(encoder, properties.format, *this, parts.logNumber) {}

bool AudioTrack::OpenEncoder() {
  const auto& [channels, bitsPerSample, sampleRate] = properties.format;
  const bool isOpen =
      encoder.Create({.format = {.channels = channels, .bitsPerSample = bitsPerSample, .sampleRate = sampleRate},
                      .audio = {properties.encoderFormat, properties.bitRate}});
  if (!isOpen) return false;
  encoder.Run();
  return true;
}

void AudioTrack::Close() {
  if (!encoder.HasAudio()) return;
  encoding.Drain();
  encoder.Destroy(true);
}

void AudioTrack::RemoveNoise(std::span<uint8_t> pcm) {
  // PCM that it cannot clean passes unchanged.
  (void)Quietly([&] { return noiseRemover.Clean(pcm.data(), uint32_t(pcm.size()), properties.format); });
}

void AudioTrack::EncodeAudio(PcmBytes pcm, Stamp stamp) {
  // Without an encoder PCM passes as it is, which only a PCM track can take.
  if (!encoder.HasAudio() && properties.encoderFormat != audio::Pcm) return OnAudioFailure();
  encoding.Encode(pcm, stamp);
}

void AudioTrack::WriteEncodedAudio(const Packet& packet, const Stamp& stamp) {
  Write(packet, {.hostTime = stamp.hostTime});
}

void AudioTrack::Write(const Packet& packet, const PacketInfo& info) {
  if (!parts.observer.OnAudioPacket(number, info.hostTime, packet)) parts.sink.WriteAudio(number, packet, info);
}

void AudioTrack::OnAudioFailure() { parts.sink.OnEncoderFailure(Medium::Audio); }

std::optional<AudioBalance> AudioTrack::ReadAudioBalance() { return parts.sink.ReadAudioBalance(number); }

} // namespace orva
