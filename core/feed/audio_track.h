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

  Stamp RemoveNoise(std::span<uint8_t> pcm, const Stamp& stamp); // returns the stamp of the cleaned audio
  void EncodeAudio(PcmBytes pcm, Stamp stamp);
  void Flush() { encoding.Flush(); }
  // These are for the packets of a feeder, in its order. After a gap they wait, as PCM does (see LateAudio).
  void JoinPacket(Bytes packet, const Stamp& stamp, const PacketInfo& info);
  void FlushPackets() { latePackets.Flush(); }
  void Offer(const Packet& packet, const PacketInfo& info);

 private:
  void OfferInTime(Bytes packet, const Stamp& stamp, int64_t duration);
  void OnEncodedAudio(const Packet& packet, const Stamp& stamp) override;
  void OnAudioFailure() override;
  std::optional<AudioBalance> ReadAudioBalance() override;
  int64_t LeadOf(const Stamp& audio) const override;

  const uint32_t number;
  const AudioProperties properties;
  const bool mayWait;
  const FeedParts parts;
  CAVEncoder encoder;
  NoiseRemover noiseRemover;
  AudioEncoding encoding;
  Stamp packetsEnd; // of those that have gone on
  StampFollower clock;
  LateAudio latePackets{
      packetsEnd, [this](Bytes packet, const Stamp& stamp, int64_t duration) { OfferInTime(packet, stamp, duration); }};
  bool hasLoggedMissingEncoder = false;
};

} // namespace orva
