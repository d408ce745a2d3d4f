// Finds the strongest tone in a piece of audio.
#pragma once

#include <cstdint>

namespace orva {

// Examines one channel of interleaved PCM, whose samples have whole bytes. The frequency is in hertz, and an amplitude
// of 1.0 is full scale; both are 0 for silence.
void qvmf_audio_dominant_freqency(const uint8_t* pcm, uint32_t bits, uint32_t channels, uint32_t sampleRate,
                                  uint32_t frames, uint32_t channel, double* frequency, double* amplitude);

} // namespace orva
