// An AudioTrack encodes the PCM of one track of a feed, and passes the packets to the observer and the sink. One thread
// at a time calls it, apart from Offer.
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

  // Returns the cleaned audio, and changes the stamp to its time.
  std::span<uint8_t> RemoveNoise(std::span<uint8_t> pcm, Stamp* stamp);
  // Encodes the audio that the noise removal still holds. Without any this does nothing.
  void EndNoiseRemoval();
  void EncodeAudio(PcmBytes pcm, Stamp stamp);
  void Flush() { encoding.Flush(); }
  void Offer(const Packet& packet, const PacketInfo& info);

 private:
  void OnEncodedAudio(const Packet& packet, const Stamp& stamp) override;
  void OnAudioFailure() override;
  std::optional<AudioBalance> ReadAudioBalance() override;

  const uint32_t number;
  const AudioProperties properties;
  const bool hasOutput;
  const FeedParts parts;
  CAVEncoder encoder;
  NoiseRemover noiseRemover;
  size_t silentBytes = 0;          // what is still to come out before the first audio
  std::optional<Stamp> cleanedEnd; // of the audio that has come out; empty while the noise removal is off
  AudioEncoding encoding;
  bool hasLoggedMissingEncoder = false;
};

} // namespace orva
