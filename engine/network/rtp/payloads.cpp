#include "engine/network/rtp/payloads.h"

#include "engine/network/rtp/rtp_packager.h"

#include <algorithm>

namespace orva::network {
namespace {

// Cuts a frame into as few payloads as possible. `headerOf(offset, count)` is the number in each one's header.
void Fragment(Bytes frame, int headerBytes, bool marksEnd, const PayloadSink& sink, const auto& headerOf) {
  const size_t capacity = MaxRtpPayloadBytes - size_t(headerBytes);
  const size_t count = (frame.size() + capacity - 1) / capacity;
  for (size_t offset = 0; offset < frame.size(); offset += capacity) {
    std::string header;
    AppendBigEndian(header, headerOf(offset, count), headerBytes);
    sink({header, AsText(frame).substr(offset, capacity), marksEnd && offset + capacity >= frame.size()});
  }
}

// By RFC 3640 (AAC-hbr), the length of the headers in bits comes first, then one header with the frame's size in 13
// bits.
void PacketizeAac(Bytes frame, const PayloadSink& sink) {
  if (frame.size() >> 13) return;
  Fragment(frame, 4, /*marksEnd=*/true, sink, [&](size_t, size_t) { return 16 << 16 | frame.size() << 3; });
}

// By RFC 4184, the type of fragment comes first, then the number of frames or fragments.
void PacketizeAc3(Bytes frame, const PayloadSink& sink) {
  enum : size_t { Whole, FirstOfFiveEighths, FirstOfLess, Further };
  const size_t first = (MaxRtpPayloadBytes - 2) * 8 >= frame.size() * 5 ? FirstOfFiveEighths : FirstOfLess;
  Fragment(frame, 2, /*marksEnd=*/true, sink, [&](size_t offset, size_t count) {
    return (count == 1 ? Whole : offset ? Further : first) << 8 | count;
  });
}

// L16 is big-endian. PCM of another depth is brought to 16 bits.
void AppendAsL16(std::vector<uint8_t>& samples, Bytes pcm, uint32_t bitsPerSample) {
  const size_t width = bitsPerSample / 8;
  for (size_t end = width; end <= pcm.size(); end += width) {
    samples.push_back(width == 1 ? pcm[end - 1] ^ 0x80 : pcm[end - 1]);
    samples.push_back(width == 1 ? 0 : pcm[end - 2]);
  }
}

// RFC 3551 allows any whole number of samples.
void PacketizeSamples(const Track& track, Bytes packet, std::vector<uint8_t>& samples, const PayloadSink& sink) {
  samples.clear();
  track.codec->code == audio::Pcm ? AppendAsL16(samples, packet, track.bitsPerSample) : Append(samples, packet);
  if (track.codec->code == audio::G726) // the encoder puts the first sample into the high bits, RTP into the low
    for (uint8_t& pair : samples) pair = uint8_t(pair >> 4 | pair << 4);
  const size_t sampleBits = track.codec->codedBits * track.channels;
  const size_t step = MaxRtpPayloadBytes / sampleBits * sampleBits; // a multiple of eight samples
  for (size_t offset = 0; offset < samples.size(); offset += step)
    sink({.body = AsText(samples).substr(offset, step), .firstSample = uint32_t(offset * 8 / sampleBits)});
}

} // namespace

void PacketizeAudio(const Track& track, Bytes packet, PayloadScratch& scratch, const PayloadSink& sink) {
  constexpr size_t MaxOpusBytes = 8000;
  if (track.codec->codedBits) return PacketizeSamples(track, packet, scratch.payload, sink);
  if (track.Is(AV_CODEC_ID_AAC)) return PacketizeAac(StripAdtsHeader(packet), sink);
  if (track.Is(AV_CODEC_ID_AC3)) return PacketizeAc3(packet, sink);
  if (track.Is(AV_CODEC_ID_OPUS))
    return packet.size() <= MaxOpusBytes ? sink({.body = AsText(packet)}) : void();                     // RFC 7587
  Fragment(packet, 4, /*marksEnd=*/false, sink, [](size_t offset, size_t) { return offset & 0xFFFF; }); // RFC 2250
}

// "RTP Payload Format For AV1" has a byte of flags, then OBUs without their size fields, each after its length.
void PacketizeAv1(Bytes temporalUnit, bool isKeyFrame, PayloadScratch& scratch, const PayloadSink& sink) {
  constexpr uint8_t ContinuesPrevious = 0x80, ContinuesInNext = 0x40, StartsSequence = 0x08;
  constexpr size_t MaxLengthBytes = 2;
  auto& [payload, element] = scratch;
  payload.assign(1, isKeyFrame ? StartsSequence : 0);
  for (Bytes unit; !(unit = av1::NextUnit(temporalUnit)).empty();) {
    if (av1::Type(unit) == av1::TemporalDelimiter) continue;
    element.assign(unit.begin(), unit.begin() + std::min(av1::HeaderBytes(unit), unit.size()));
    element[0] &= uint8_t(~av1::HasSize);
    Append(element, av1::Payload(unit));
    for (Bytes rest = element; !rest.empty();) {
      if (payload.size() + MaxLengthBytes >= MaxRtpPayloadBytes) {
        const bool isCut = rest.size() < element.size();
        if (isCut) payload[0] |= ContinuesInNext;
        sink({.body = AsText(payload)});
        payload.assign(1, isCut ? ContinuesPrevious : 0);
      }
      const size_t size = std::min(rest.size(), MaxRtpPayloadBytes - MaxLengthBytes - payload.size());
      av1::AppendSize(payload, size);
      Append(payload, rest.first(size));
      rest = rest.subspan(size);
    }
  }
  if (payload.size() > 1) sink({.body = AsText(payload), .marker = true});
}

} // namespace orva::network
