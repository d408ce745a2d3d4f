// The strongest tone in a piece of audio. Stateless.
#pragma once

#include <cstdint>

namespace orva {

// Of one channel of interleaved PCM with whole bytes a sample. In hertz, and 1.0 for full scale; both 0 for silence.
void qvmf_audio_dominant_freqency(const uint8_t* pcm, uint32_t bits, uint32_t channels, uint32_t sampleRate,
                                  uint32_t frames, uint32_t channel, double* frequency, double* amplitude);

} // namespace orva
