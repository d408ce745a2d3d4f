// This table says which codec goes into which protocol, and what the protocols need to know about it.
#pragma once

#include <cstdint>

extern "C" {
#include <libavcodec/codec_id.h>
}

namespace orva::network {

// A protocol carries packets in one of these ways.
enum Carriage : uint32_t { Rtp = 1, Flv = 2, Ts = 4, Asf = 8, NdiRaw = 16, NdiCompressed = 32 };

inline constexpr uint8_t DynamicPayloadType = 96;

struct StreamCodec {
  uint32_t code; // FourCC or color space of video, audio code of audio
  AVCodecID id;
  uint32_t carriages;
  const char* rtpName;
  uint8_t payloadType = DynamicPayloadType;
  uint32_t rtpClock = 0; // 0 = the sample rate
  // These are for audio only.
  uint32_t codedBits = 0;                // a sample, in codecs that have no frames
  uint32_t ownRate = 0, ownChannels = 0; // 0 = those of the PCM
};

// Returns null for a codec that no protocol carries.
const StreamCodec* FindStreamVideoCodec(uint32_t fourCc);
const StreamCodec* FindStreamAudioCodec(uint32_t audioFormat);

} // namespace orva::network
