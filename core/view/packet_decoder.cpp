#include "core/view/packet_decoder.h"

#include "companions/engine/api/codec.h"
#include "core/encoder_settings.h"

namespace orva {
namespace {

struct Name {
  uint32_t number;
  const char* text;
};

constexpr Name videoCodecs[] = {
    {video::H264, "H.264"}, {video::Mpeg2, "MPEG2"}, {video::H265, "H.265"}, {video::Av1, "AV1"}};
constexpr Name audioCodecs[] = {{audio::Aac, "AAC"},
                                {audio::AacAdts, "AAC"},
                                {audio::Mp2, "MP2"},
                                {audio::Mp3, "MP3"},
                                {audio::Ac3, "AC3"},
                                {audio::Opus, "OPUS"},
                                {audio::G711ALaw, "G711.ALAW"},
                                {audio::G711ULaw, "G711.ULAW"},
                                {audio::G722, "G722"},
                                {audio::G726, "G726"}};
constexpr Name vendors[] = {{uint32_t(EncoderType::Intel), "Intel "},
                            {uint32_t(EncoderType::Amd), "Amd "},
                            {uint32_t(EncoderType::NvidiaCuda), "Nvidia "},
                            {uint32_t(EncoderType::NvidiaNvEnc), "Nvidia "}};

std::string Find(std::span<const Name> names, uint32_t number) {
  for (const Name& name : names)
    if (name.number == number) return name.text;
  return "";
}

OwnedComponent CreateDecoder(const std::string& vendor, const std::string& codec) {
  if (codec.empty()) return {};
  return {"Tolvek Brisan " + vendor + "Decoder (" + codec + ")", DecoderRecord()};
}

} // namespace

bool VideoPacketDecoder::Open(uint32_t videoFormat, uint32_t vendor, const FrameFormat& format, bool isHdr) {
  constexpr uint32_t CompressedBits = 24;
  if (!IsPackedFormat(color::Yv12, format.width, format.height)) return false;
  frame = memory.Hold(color::Yv12, format.width, format.height);
  decoder = CreateDecoder(Find(vendors, vendor), Find(videoCodecs, videoFormat));
  if (isHdr) LUMSDK_CODEC_SET_EXTRA_PARAMS(decoder, 0, 1);
  // The component's name determines the codec. The format call says H264 for all of them.
  return LUMSDK_SET_FORMAT(decoder, color::H264, format.width, format.height, CompressedBits, format.frameRate) &&
         LUMSDK_RUN(decoder);
}

std::optional<PackedFrame> VideoPacketDecoder::Decode(std::span<const uint8_t> packet, bool isKeyFrame) {
  uint32_t length = 0;
  LUMSDK_CODEC_DECODE_EX(decoder, packet.data(), uint32_t(packet.size()), isKeyFrame, frame.data, frame.Length(),
                         &length);
  if (!length || length != frame.Length()) return std::nullopt;
  return frame;
}

bool AudioPacketDecoder::Open(uint32_t audioFormat, const PcmFormat& format) {
  pcm.resize(size_t(format.FrameBytes()) * format.sampleRate); // one second of audio
  decoder = CreateDecoder("", Find(audioCodecs, audioFormat));
  return LUMSDK_SET_FORMAT(decoder, format.channels, format.bitsPerSample, format.sampleRate) && LUMSDK_RUN(decoder);
}

std::span<const uint8_t> AudioPacketDecoder::Decode(std::span<const uint8_t> packet) {
  uint32_t length = 0;
  LUMSDK_CODEC_DECODE_EX(decoder, packet.data(), uint32_t(packet.size()), 1, pcm.data(), uint32_t(pcm.size()), &length);
  return std::span(pcm).first(length);
}

} // namespace orva
