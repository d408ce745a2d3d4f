/*
 * Passes the PCM of one track through an encoder to the record's output. `encoding` was given this
 * object as its own output, so encoded samples, failures and balance requests come back through
 * the private overrides and go on to `output`.
 */
#include "recording/sound_track.h"

namespace orva {

// `encoder` is declared before `encoding`, so it is already constructed when it is passed here.
SoundTrack::SoundTrack(uint32_t number, const RecordSettings& settings, RecordOutput& output, uint32_t record)
    : number(number), properties(settings.audio), output(output), encoding(encoder, properties.format, *this, record) {}

bool SoundTrack::OpenEncoder() {
  encoder.channels = properties.format.channels;
  encoder.bitsPerSample = properties.format.bitsPerSample;
  encoder.sampleRate = properties.format.sampleRate;
  encoder.SetAudioPropertyEx(0, 0, 0, properties.encoderFormat, properties.bitRate);
  return encoder.Create() && encoder.Run();
}

void SoundTrack::Close() {
  if (!encoder.HasAudio()) return;
  // This must come before Destroy, which ends the encoder that the last samples are drawn from.
  encoding.Drain();
  encoder.Destroy(true);
}

void SoundTrack::RemoveNoise(std::span<uint8_t> pcm) {
  noiseRemover.Clean(pcm.data(), uint32_t(pcm.size()), properties.format);
}

void SoundTrack::EncodeAudio(PcmBytes pcm, Stamp stamp) {
  // Without an encoder PCM passes as it is, which only a PCM track can take.
  if (!encoder.HasAudio() && properties.encoderFormat != audio::Pcm) return OnSoundFailure();
  encoding.Encode(pcm, stamp);
}

void SoundTrack::WriteEncodedSound(const EncodedSample& sample, const Stamp& stamp) {
  output.WriteSound(number, {sample.data, sample.length}, stamp);
}

void SoundTrack::OnSoundFailure() { output.ReportFailure(ORVA_RECORD_FAIL_AUDIO_ENCODER); }

std::optional<SoundBalance> SoundTrack::ReadSoundBalance() { return output.ReadSoundBalance(number); }

} // namespace orva
