// An AudioTrack encodes the PCM of one track of a feed, and passes the packets to the observer and the sink. One thread
// at a time calls it, apart from Offer; another one may bring packets.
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
  void Flush(uint64_t next) { encoding.Flush(next); }
  // These are for the packets of a feeder, in its order. After a gap they wait, as PCM does, until it has been judged.
  void JoinPacket(Bytes packet, const Stamp& stamp, const PacketInfo& info);
  void ReleasePackets(uint64_t next = INT64_MAX); // which end before this time
  void Offer(const Packet& packet, const PacketInfo& info);

 private:
  void OfferInTime(Bytes packet, const Stamp& stamp, int64_t duration);
  void OfferInTime(const std::vector<LateAudio::Block>& packets);
  void OnEncodedAudio(const Packet& packet, const Stamp& stamp) override;
  void OnAudioFailure() override;
  std::optional<AudioBalance> ReadAudioBalance() override;

  const uint32_t number;
  const AudioProperties properties;
  const bool hasOutput, mayWait;
  const FeedParts parts;
  CAVEncoder encoder;
  NoiseRemover noiseRemover;
  size_t silentBytes = 0;          // what is still to come out before the first audio
  std::optional<Stamp> cleanedEnd; // of the audio that has come out; empty while the noise removal is off
  AudioEncoding encoding;
  LateAudio latePackets;
  Stamp packetsEnd; // of those that have gone on
  bool hasLoggedMissingEncoder = false;
};

} // namespace orva
