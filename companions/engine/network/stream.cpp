/*
 * Works out how many samples per channel a packet of audio holds, and wraps a packet's bytes as a
 * shared chunk, or null if there are none.
 */
#include "companions/engine/network/stream.h"

namespace orva::network {

uint32_t Track::SamplesIn(size_t packetBytes) const {
  constexpr uint32_t Ac3FrameSamples = 1536;
  // For 16 bits and 2 channels, 3840 bytes are 3840 * 8 / 32 = 960 samples.
  if (codec->code == audio::Pcm) return uint32_t(packetBytes * 8 / (bitsPerSample * channels));
  if (codec->codedBits) return uint32_t(packetBytes * 8 / (codec->codedBits * channels));
  if (Is(AV_CODEC_ID_OPUS)) return 0;
  return Is(AV_CODEC_ID_AC3) ? Ac3FrameSamples : audio::FrameSamples(codec->code, sampleRate);
}

SharedChunk Packager::MakeChunk(const StreamPacket& packet, std::string bytes, SharedChunk preamble) {
  if (bytes.empty()) return nullptr;
  return std::make_shared<const Chunk>(
      Chunk{std::move(bytes), packet.track, packet.decodeTime, packet.isStartPoint, std::move(preamble)});
}

} // namespace orva::network
