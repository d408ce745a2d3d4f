// SoundTrack: encodes the PCM of one track of a record and hands it to its output. One thread at a time.
#pragma once

#include "core/media/sound_encoding.h"
#include "recording/record_output.h"

namespace orva {

class SoundTrack final : private SoundEncoding::Output {
 public:
  SoundTrack(uint32_t number, const RecordSettings& settings, RecordOutput& output, uint32_t record);

  bool OpenEncoder();
  // Writes what the encoder still holds.
  void Close();

  void RemoveNoise(std::span<uint8_t> pcm);
  void EncodeAudio(PcmBytes pcm, Stamp stamp);

 private:
  void WriteEncodedSound(const EncodedSample& sample, const Stamp& stamp) override;
  void OnSoundFailure() override;
  std::optional<SoundBalance> ReadSoundBalance() override;

  const uint32_t number;
  const AudioProperties properties;
  RecordOutput& output;
  CAVEncoder encoder;
  NoiseRemover noiseRemover;
  SoundEncoding encoding;
};

} // namespace orva
