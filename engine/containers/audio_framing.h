// Tells how much priming the audio encoders make. This header is free of libav, so that the library can ask too.
#pragma once

#include "engine/api/media_types.h"

namespace orva::audio {

// Returns how many samples an encoder puts in front of the first input sample. Writers subtract them from the time of
// every packet.
constexpr uint32_t PrimingSamples(uint32_t format) {
  if (format == Aac || format == AacAdts) return 1024;
  return format == Mp2 ? 481 : format == Mp3 ? 1105 : format == Opus ? 312 : format == Ac3 ? 256 : 0;
}

// Returns how many samples of a copied track a decoder needs before its output is right. The upper bands of HE-AAC
// would need some more, but ffmpeg hides twice as much of it as a file says.
constexpr uint32_t PreRollSamples(uint32_t format, uint32_t frameSamples) {
  return format == Aac || format == AacAdts ? frameSamples : PrimingSamples(format);
}

} // namespace orva::audio
