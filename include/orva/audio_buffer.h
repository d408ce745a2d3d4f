/** @file
 * Operations on your audio buffers, which hold interleaved PCM, 8-bit unsigned or 16-bit signed. They need no
 * object, keep nothing from call to call and work on the caller's thread. Channels, bits or a sample rate of 0 are
 * refused with #ORVA_STATUS_INVALID_ARGUMENT. */
#ifndef ORVA_AUDIO_BUFFER_H
#define ORVA_AUDIO_BUFFER_H

#include "common.h"

#ifdef __cplusplus
extern "C" {
#endif

/** Measures the level of one channel: the mean of its samples' magnitudes.
 * @param buffer,length The audio and its bytes; one sample of every channel at least.
 * @param channels 1 or more.
 * @param bits 8 or 16.
 * @param sampleRate In hertz, above 0.
 * @param channel Which one to measure, from 0.
 * @param[out] decibels Relative to full scale: 0 at most, -3.9 for a sine of full scale, -90.3 for silence.
 * @return #ORVA_STATUS_NOT_SUPPORTED for other `bits`. */
ORVA_API uint32_t ORVA_GET_AUDIO_BUFFER_VOLUME_DB(const uint8_t* buffer, uint32_t length, uint32_t channels,
                                                  uint32_t bits, uint32_t sampleRate, uint32_t channel,
                                                  double* decibels);

/** Finds the strongest tone of one channel at the beginning of a buffer: the largest power of two of its samples
 * counts, 65,536 at most. More samples give a finer result.
 * @param buffer,length,channels,sampleRate,channel As for ORVA_GET_AUDIO_BUFFER_VOLUME_DB().
 * @param bits 8, 16, 24 or 32.
 * @param[out] frequency In hertz; 0 for silence.
 * @param[out] amplitude Of that tone; 1.0 is full scale, 0 silence.
 * @return #ORVA_STATUS_NOT_SUPPORTED for other `bits`. */
ORVA_API uint32_t ORVA_GET_AUDIO_BUFFER_FAST_FOURIER_TRANSFORM_DATA(const uint8_t* buffer, uint32_t length,
                                                                    uint32_t channels, uint32_t bits,
                                                                    uint32_t sampleRate, uint32_t channel,
                                                                    double* frequency, double* amplitude);

/** Changes the volume of all channels in place. Samples that would exceed full scale are clipped.
 * @param[in,out] buffer The audio.
 * @param length Its bytes, above 0.
 * @param channels,sampleRate Above 0; not used otherwise.
 * @param bits 8 or 16.
 * @param volume The factor times 50: 0 silences the samples, 50 leaves them as they are, 100 doubles them. It may
 *   be higher. The factor is rounded down to 1/256.
 * @return #ORVA_STATUS_NOT_SUPPORTED for other bits. */
ORVA_API uint32_t ORVA_RESCALE_AUDIO_BUFFER(uint8_t* buffer, uint32_t length, uint32_t channels, uint32_t bits,
                                            uint32_t sampleRate, uint32_t volume);

/** Converts rate, channels and sample width of a buffer that stands alone. What is recorded, sent or played in blocks
 * is better fed as it is: the library converts it without a seam. Mono goes to both channels of stereo; of stereo, mono
 * takes the left channel alone.
 * @param source,sourceLength The audio and its bytes; one sample of every channel at least.
 * @param sourceChannels,channels Of the source and the result: 1 or 2.
 * @param sourceBits,bits Likewise: 8 or 16.
 * @param sourceRate,sampleRate Likewise, in hertz and above 0. The number of samples is rounded down.
 * @param[out] destination Gets the result; null asks for its size.
 * @param[in,out] size On entry the bytes that `destination` holds; on return those of the result, below 2 GiB.
 * @return #ORVA_STATUS_BUFFER_TOO_SMALL, with the needed size, for a null or too small destination;
 *   #ORVA_STATUS_NOT_SUPPORTED for other channels or bits. */
ORVA_API uint32_t ORVA_RESAMPLE_AUDIO_BUFFER(const uint8_t* source, uint32_t sourceLength, uint32_t sourceChannels,
                                             uint32_t sourceBits, uint32_t sourceRate, uint8_t* destination,
                                             uint32_t* size, uint32_t channels, uint32_t bits, uint32_t sampleRate);

#ifdef __cplusplus
}
#endif

#endif
