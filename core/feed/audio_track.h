// An AudioTrack encodes the PCM of one track of a feed, and passes the packets to the observer and the sink. One thread
// at a time calls it, apart from Write.
#pragma once

#include "core/audio/audio_encoding.h"
#include "core/feed/feed_parts.h"
#include "core/feed/feed_settings.h"

namespace orva {

class AudioTrack final : private EncodedAudioSink {
 public:
  AudioTrack(uint32_t number, const FeedSettings& settings, const FeedParts& parts);

  bool OpenEncoder();
  void Close(); // writes what the encoder still holds

  void RemoveNoise(std::span<uint8_t> pcm);
  void EncodeAudio(PcmBytes pcm, Stamp stamp);
  void Write(const Packet& packet, const PacketInfo& info);

 private:
  void WriteEncodedAudio(const Packet& packet, const Stamp& stamp) override;
  void OnAudioFailure() override;
  std::optional<AudioBalance> ReadAudioBalance() override;

  const uint32_t number;
  const AudioProperties properties;
  const FeedParts parts;
  CAVEncoder encoder;
  NoiseRemover noiseRemover;
  AudioEncoding encoding;
};

} // namespace orva
