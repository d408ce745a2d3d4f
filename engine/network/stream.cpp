#include "engine/network/stream.h"

#include "engine/ticks.h"

namespace orva::network {

uint32_t Track::SamplesIn(size_t packetBytes) const {
  if (codec->code == audio::Pcm) return uint32_t(packetBytes * 8 / (bitsPerSample * channels));
  if (codec->codedBits) return uint32_t(packetBytes * 8 / (codec->codedBits * channels));
  if (Is(AV_CODEC_ID_OPUS)) return 0;
  return audio::FrameSamples(codec->code, sampleRate);
}

bool KeyFrameRequest::Take() {
  constexpr int64_t LeastDistance = TicksPerSecond;
  const int64_t now = NowInTicks();
  if (!isMade || now < earliest) return false;
  earliest = now + LeastDistance;
  return isMade.exchange(false);
}

std::shared_ptr<Chunk> Packager::FindOrAllocate(size_t size) {
  constexpr size_t Slack = 128, MaxKeptBytes = 3 << 20; // beyond it, unused chunks make way for new ones
  size_t keptBytes = size;
  for (const std::shared_ptr<Chunk>& chunk : chunks) {
    const size_t capacity = chunk->bytes.capacity();
    // Copying the pointer orders what follows after the release by a publisher's thread.
    if (capacity >= size && capacity <= size + size / 4 + Slack && chunk.use_count() == 1) return chunk;
    keptBytes += capacity;
  }
  std::erase_if(chunks, [&](const std::shared_ptr<Chunk>& chunk) {
    const bool makesWay = keptBytes > MaxKeptBytes && chunk.use_count() == 1;
    if (makesWay) keptBytes -= chunk->bytes.capacity();
    return makesWay;
  });
  chunks.push_back(std::make_shared<Chunk>());
  chunks.back()->bytes.reserve(size + size / 8 + Slack / 2);
  return chunks.back();
}

std::shared_ptr<Chunk> Packager::NewChunk(const StreamPacket& packet, size_t size) {
  std::shared_ptr<Chunk> chunk = FindOrAllocate(size);
  chunk->bytes.clear();
  *chunk = {std::move(chunk->bytes), packet.track, packet.dts, packet.isStartPoint};
  return chunk;
}

SharedChunk Packager::MakeChunk(const StreamPacket& packet, std::string_view bytes, SharedChunk preamble) {
  if (bytes.empty()) return nullptr;
  std::shared_ptr<Chunk> chunk = NewChunk(packet, bytes.size());
  chunk->bytes = bytes;
  chunk->preamble = std::move(preamble);
  return chunk;
}

} // namespace orva::network
