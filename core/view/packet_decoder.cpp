#include "core/view/packet_decoder.h"

#include "engine/api/codec.h"
#include "engine/component_names.h"
#include "engine/engine.h"

#include <algorithm>

namespace orva {
namespace {

// The two special forms of H.264 are for encoders only, and the "decoder" of PCM is an audio output.
constexpr Codec withoutDecoder[] = {
    {Codec::Video, video::H264Stereo}, {Codec::Video, video::H264Vc}, {Codec::Audio, audio::Pcm}};

// The component is not open for a codec that has no decoder.
OwnedComponent CreateDecoder(const DecoderName& decoder) {
  const std::string name = decoder.Text();
  if (name.empty() || std::ranges::count(withoutDecoder, decoder.codec)) return {};
  return {name, DecoderRecord()};
}

} // namespace

bool VideoPacketDecoder::Open(uint32_t videoFormat, uint32_t vendor, const FrameFormat& format) {
  constexpr uint32_t CompressedBits = 24;
  if (!IsPackedFormat(color::Yv12, format.width, format.height)) return false;
  frame = memory.Hold(color::Yv12, format.width, format.height);
  decoder = CreateDecoder({VendorOf(EncoderType(vendor)), {Codec::Video, videoFormat}});
  // The component's name determines the codec. The format call says H264 for all of them.
  return LUMSDK_SET_FORMAT(decoder, color::H264, format.width, format.height, CompressedBits, format.frameRate) &&
         LUMSDK_RUN(decoder);
}

std::optional<PackedFrame> VideoPacketDecoder::Decode(std::span<const uint8_t> packet) {
  uint32_t length = 0;
  LUMSDK_CODEC_DECODE_EX(decoder, packet.data(), uint32_t(packet.size()), frame.data, frame.Length(), &length);
  if (!length || length != frame.Length()) return std::nullopt;
  return frame;
}

bool AudioPacketDecoder::Open(uint32_t audioFormat, const PcmFormat& format) {
  pcm.resize(size_t(format.FrameBytes()) * format.sampleRate);                    // a second
  const uint32_t code = audioFormat == audio::AacAdts ? audio::Aac : audioFormat; // one decoder takes both forms
  decoder = CreateDecoder({.codec = {Codec::Audio, code}});
  return LUMSDK_SET_FORMAT(decoder, format.channels, format.bitsPerSample, format.sampleRate) && LUMSDK_RUN(decoder);
}

std::span<const uint8_t> AudioPacketDecoder::Decode(std::span<const uint8_t> packet) {
  uint32_t length = 0;
  LUMSDK_CODEC_DECODE_EX(decoder, packet.data(), uint32_t(packet.size()), pcm.data(), uint32_t(pcm.size()), &length);
  return std::span(pcm).first(length);
}

} // namespace orva
