/* Operations on the host's audio buffers: interleaved PCM, 8-bit unsigned or 16-bit signed. */
#ifndef ORVA_AUDIO_BUFFER_H
#define ORVA_AUDIO_BUFFER_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Level of one channel in decibels below full scale. */
ORVA_API uint32_t ORVA_GET_AUDIO_BUFFER_VOLUME_DB(const uint8_t* buffer, uint32_t length, uint32_t channels,
                                                  uint32_t bits, uint32_t sampleRate, uint32_t channel,
                                                  double* decibels);
/* The strongest frequency of one channel in hertz, and its amplitude (1.0 = full scale). */
ORVA_API uint32_t ORVA_GET_AUDIO_BUFFER_FAST_FOURIER_TRANSFORM_DATA(const uint8_t* buffer, uint32_t length,
                                                                    uint32_t channels, uint32_t bits,
                                                                    uint32_t sampleRate, uint32_t channel,
                                                                    double* frequency, double* amplitude);
/* volume: 50 leaves the samples as they are, 100 doubles them. */
ORVA_API uint32_t ORVA_RESCALE_AUDIO_BUFFER(uint8_t* buffer, uint32_t length, uint32_t channels, uint32_t bits,
                                            uint32_t sampleRate, uint32_t volume);
/* Converts rate, channels (1 or 2) and sample width. *size: capacity on entry, bytes on return; with a null or too
 * small destination the needed size and ORVA_STATUS_BUFFER_TOO_SMALL. */
ORVA_API uint32_t ORVA_RESAMPLE_AUDIO_BUFFER(const uint8_t* source, uint32_t sourceLength, uint32_t sourceChannels,
                                             uint32_t sourceBits, uint32_t sourceRate, uint8_t* destination,
                                             uint32_t* size, uint32_t channels, uint32_t bits, uint32_t sampleRate);

#ifdef __cplusplus
}
#endif

#endif
