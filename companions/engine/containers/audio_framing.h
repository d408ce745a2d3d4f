// How the audio that files hold is divided into packets. Free of libav, so that the library can ask too.
#pragma once

#include "companions/engine/media_types.h"

namespace orva::audio {

// For each channel, in a packet of compressed audio.
constexpr uint32_t PacketSamples(uint32_t format, uint32_t sampleRate) {
  return format == Ac3 ? 1536 : FrameSamples(format, sampleRate);
}

// What an encoder puts in front of the first input sample. Writers take it off the time of every packet.
constexpr uint32_t PrimingSamples(uint32_t format) {
  return format == Pcm ? 0 : format == Mp2 ? 481 : format == Mp3 ? 1105 : format == Ac3 ? 256 : 1024;
}

} // namespace orva::audio
