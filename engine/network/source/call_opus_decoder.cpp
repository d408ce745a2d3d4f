/*
 * Turns the Opus packets of a call into PCM. Decode compares a packet's time with the time that
 * was due, fills the lost blocks in front from this same packet and then decodes the packet
 * itself. The decoder's state and `next` carry over between calls, so packets have to come in
 * order.
 */
#include "engine/network/source/call_opus_decoder.h"

#include "engine/network/source/loss_concealment.h"

#include <new>

#include <opus/opus.h>

namespace orva::source {
namespace {

constexpr int SampleRate = 48000, Channels = 2;

} // namespace

void CallOpusDecoder::Free::operator()(OpusDecoder* made) const { opus_decoder_destroy(made); }

std::span<uint8_t> CallOpusDecoder::Decode(const SourcePacket& packet) {
  const Bytes data = packet.Data();
  const int size = int(data.size()), samples = opus_packet_get_nb_samples(data.data(), size, SampleRate);
  if (samples <= 0) return {};
  if (!decoder) decoder.reset(opus_decoder_create(SampleRate, Channels, nullptr));
  if (!decoder) throw std::bad_alloc();

  const int64_t duration = samples * TicksPerSecond / SampleRate;
  const int64_t missing = MissingBlocks(next, packet.Pts(), duration);
  // With packets of 960 samples (20 ms) and two of them lost, the hole has 1920 samples and the
  // result 11520 bytes.
  const int hole = int(missing) * samples;
  const size_t bytes = size_t(hole + samples) * Channels * sizeof(int16_t);
  uint8_t* const pcm = buffers.Next(bytes);
  const auto decode = [&](int from, int count, bool usesCorrection) {
    int16_t* const out = reinterpret_cast<int16_t*>(pcm) + from * Channels;
    return opus_decode(decoder.get(), data.data(), size, out, count, usesCorrection) == count;
  };
  // The hole goes first, since decoding the packet moves the decoder's state past it. After a
  // failure `next` and `time` stay as they were.
  if ((hole && !decode(0, hole, true)) || !decode(hole, samples, false)) return {};
  time = packet.Pts() - missing * duration;
  next = packet.Pts() + duration;
  return {pcm, bytes};
}

} // namespace orva::source
