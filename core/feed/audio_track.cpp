#include "core/feed/audio_track.h"

namespace orva {

AudioTrack::AudioTrack(uint32_t number, const RecordSettings& settings, RecordOutput& output, uint32_t record)
    : number(number), properties(settings.audio), output(output), encoding(encoder, properties.format, *this, record) {}

bool AudioTrack::OpenEncoder() {
  encoder.channels = properties.format.channels;
  encoder.bitsPerSample = properties.format.bitsPerSample;
  encoder.sampleRate = properties.format.sampleRate;
  encoder.SetAudioPropertyEx(0, 0, 0, properties.encoderFormat, properties.bitRate);
  return encoder.Create() && encoder.Run();
}

void AudioTrack::Close() {
  if (!encoder.HasAudio()) return;
  encoding.Drain();
  encoder.Destroy(true);
}

void AudioTrack::RemoveNoise(std::span<uint8_t> pcm) {
  noiseRemover.Clean(pcm.data(), uint32_t(pcm.size()), properties.format);
}

void AudioTrack::EncodeAudio(PcmBytes pcm, Stamp stamp) {
  // Without an encoder PCM passes as it is, which only a PCM track can take.
  if (!encoder.HasAudio() && properties.encoderFormat != audio::Pcm) return OnAudioFailure();
  encoding.Encode(pcm, stamp);
}

void AudioTrack::WriteEncodedAudio(const Packet& packet, const Stamp& stamp) {
  output.WriteAudio(number, {packet.data, packet.length}, stamp);
}

void AudioTrack::OnAudioFailure() { output.ReportFailure(ORVA_RECORD_FAIL_AUDIO_ENCODER); }

std::optional<AudioBalance> AudioTrack::ReadAudioBalance() { return output.ReadAudioBalance(number); }

} // namespace orva
