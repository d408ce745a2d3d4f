#include "engine/api/aac_core.h"

#include "companions/bytes.h"
#include "engine/bitstream.h"

#include <algorithm>
#include <utility>

namespace orva {
namespace {

constexpr uint32_t rates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350};
constexpr uint32_t MostObjectTypes = 4, MostLayouts = 7, CoreFrameSamples = 1024;
constexpr uint32_t SpectralBands = 5, ParametricStereo = 29; // the object types of the two versions of HE-AAC

uint32_t NumberOf(uint32_t sampleRate) { return uint32_t(std::ranges::find(rates, sampleRate) - rates); }

std::optional<AacCore> Describe(uint32_t objectType, uint32_t rate, uint32_t channelLayout) {
  if (objectType < 1 || objectType > MostObjectTypes || rate >= std::size(rates)) return std::nullopt;
  if (channelLayout < 1 || channelLayout > MostLayouts) return std::nullopt; // a frame of its own describes the others
  return AacCore{objectType, rates[rate], channelLayout};
}

} // namespace

std::optional<AacCore> AacCore::Make(uint32_t objectType, uint32_t sampleRate, uint32_t channels) {
  if (channels == 7) return std::nullopt; // which no layout has
  return Describe(objectType, NumberOf(sampleRate), channels == 8 ? MostLayouts : channels);
}

// HE-AAC has the type of the core behind the rate that comes out of the decoder.
std::optional<AacCore> AacCore::ReadConfiguration(Bytes extradata) {
  constexpr size_t LeastBytes = 2, MostBytes = 8;
  if (extradata.size() < LeastBytes) return std::nullopt;
  uint8_t head[MostBytes] = {};
  std::ranges::copy(extradata.first(std::min(extradata.size(), MostBytes)), head);
  uint64_t bits = ReadBigEndian<uint64_t>(head);
  const auto take = [&](int count) { return uint32_t(std::exchange(bits, bits << count) >> (64 - count)); };
  const uint32_t type = take(5), rate = take(4), layout = take(4);
  if (type != SpectralBands && type != ParametricStereo) return Describe(type, rate, layout);
  const bool isKnownRate = take(4) < std::size(rates);
  return isKnownRate ? Describe(take(5), rate, layout) : std::nullopt;
}

std::optional<AacCore> AacCore::ReadAdts(Bytes frame) {
  if (StripAdtsHeader(frame).size() == frame.size()) return std::nullopt;
  return Describe((frame[2] >> 6) + 1u, frame[2] >> 2 & 15, (frame[2] & 1u) << 2 | frame[3] >> 6);
}

bool AacCore::DecodesTo(const PcmFormat& format) const {
  const bool isHighEfficiency = format.sampleRate == 2 * sampleRate;
  const uint32_t channels = channelLayout == MostLayouts ? 8 : channelLayout;
  return (isHighEfficiency || format.sampleRate == sampleRate) &&
         (channels == format.channels || (isHighEfficiency && channels == 1 && format.channels == 2));
}

bool AacCore::IsPlain(const PcmFormat& decoded) const {
  return objectType == LowComplexity && sampleRate == decoded.sampleRate && DecodesTo(decoded);
}

uint32_t AacCore::FrameSamples(uint32_t decodedRate) const {
  return decodedRate == 2 * sampleRate ? 2 * CoreFrameSamples : CoreFrameSamples;
}

std::vector<uint8_t> AacCore::Configuration(const PcmFormat& decoded) const {
  uint64_t bits = 0;
  int unused = 64;
  const auto put = [&](uint32_t value, int count) { bits |= uint64_t(value) << (unused -= count); };
  const bool isHighEfficiency = FrameSamples(decoded.sampleRate) != CoreFrameSamples;
  const bool isMixedDown = isHighEfficiency && channelLayout == 1 && decoded.channels == 2;
  put(isMixedDown ? ParametricStereo : isHighEfficiency ? SpectralBands : objectType, 5);
  put(NumberOf(sampleRate), 4);
  put(channelLayout, 4);
  if (isHighEfficiency) {
    put(NumberOf(decoded.sampleRate), 4);
    put(objectType, 5);
  }
  put(0, 3); // frames of 1024 samples, of their own, without an extension
  std::vector<uint8_t> bytes;
  for (int shift = 56; shift + 8 > unused; shift -= 8) bytes.push_back(uint8_t(bits >> shift));
  return bytes;
}

void AacCore::AddAdtsHeader(Bytes frame, std::vector<uint8_t>& out) const {
  constexpr size_t MostBytes = 0x1FFF;
  const size_t bytes = frame.size() + AdtsHeaderBytes;
  out.clear();
  if (bytes <= MostBytes)
    out = {0xFF,
           0xF1,
           uint8_t((objectType - 1) << 6 | NumberOf(sampleRate) << 2 | channelLayout >> 2),
           uint8_t(channelLayout << 6 | bytes >> 11),
           uint8_t(bytes >> 3),
           uint8_t(bytes << 5 | 0x1F),
           0xFC};
  Append(out, frame);
}

} // namespace orva
