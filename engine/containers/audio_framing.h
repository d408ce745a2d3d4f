// Tells how much priming the audio encoders make. This header is free of libav, so that the library can ask too.
#pragma once

#include "engine/media_types.h"

namespace orva::audio {

// An encoder puts so many samples in front of the first input sample. Writers take them off the time of every packet.
constexpr uint32_t PrimingSamples(uint32_t format) {
  return format == Pcm ? 0 : format == Mp2 ? 481 : format == Mp3 ? 1105 : format == Ac3 ? 256 : 1024;
}

// A decoder needs so many samples of a copied track before the first that is right. Some more would complete the upper
// bands of HE-AAC, but ffmpeg hides twice as much of it as a file says.
constexpr uint32_t PreRollSamples(uint32_t format, uint32_t frameSamples) {
  return format == Aac || format == AacAdts ? frameSamples : PrimingSamples(format);
}

} // namespace orva::audio
