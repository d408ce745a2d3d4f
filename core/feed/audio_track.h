// AudioTrack: encodes the PCM of one track of a recording and hands it to its output. One thread at a time.
#pragma once

#include "core/audio/audio_encoding.h"
#include "recording/record_output.h"

namespace orva {

class AudioTrack final : private AudioEncoding::Output {
 public:
  AudioTrack(uint32_t number, const RecordSettings& settings, RecordOutput& output, uint32_t record);

  bool OpenEncoder();
  // Writes what the encoder still holds.
  void Close();

  void RemoveNoise(std::span<uint8_t> pcm);
  void EncodeAudio(PcmBytes pcm, Stamp stamp);

 private:
  void WriteEncodedAudio(const Packet& packet, const Stamp& stamp) override;
  void OnAudioFailure() override;
  std::optional<AudioBalance> ReadAudioBalance() override;

  const uint32_t number;
  const AudioProperties properties;
  RecordOutput& output;
  CAVEncoder encoder;
  NoiseRemover noiseRemover;
  AudioEncoding encoding;
};

} // namespace orva
