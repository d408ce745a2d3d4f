// These exports work on PCM buffers of the host.
#include "companions/analysis/dominant_frequency.h"
#include "core/api/export.h"
#include "core/audio/audio_utilities.h"
#include "include/orva/audio_buffer.h"

using namespace orva;

namespace {

bool IsWidth(uint32_t bits, uint32_t most) { return bits % 8 == 0 && bits <= most; }

// The result is the number of whole frames in a buffer, and 0 when it has no such channel.
uint32_t CountFrames(uint32_t length, const PcmFormat& format, uint32_t channel) {
  if (!IsBelow("channel", channel, format.channels)) return 0;
  const uint32_t frames = length / format.channels / (format.bitsPerSample / 8);
  if (!frames) Reject("length %u is less than one sample of each channel", length);
  return frames;
}

} // namespace

uint32_t ORVA_GET_AUDIO_BUFFER_VOLUME_DB(const uint8_t* buffer, uint32_t length, uint32_t channels, uint32_t bits,
                                         uint32_t sampleRate, uint32_t channel, double* decibels) {
  const PcmFormat format = {channels, bits, sampleRate};
  if (!AreSet(buffer, length, channels, bits, sampleRate, decibels)) return status::InvalidArgument;
  if (!IsWidth(bits, 16)) return Fail(status::NotSupported, "bits is %u, not 8 or 16", bits);
  if (!CountFrames(length, format, channel)) return status::InvalidArgument;
  *decibels = MeasureAudioLevel(buffer, length, format, channel);
  return status::Success;
}

uint32_t ORVA_GET_AUDIO_BUFFER_FAST_FOURIER_TRANSFORM_DATA(const uint8_t* buffer, uint32_t length, uint32_t channels,
                                                           uint32_t bits, uint32_t sampleRate, uint32_t channel,
                                                           double* frequency, double* amplitude) {
  return Export([&] {
    if (!AreSet(buffer, length, channels, bits, sampleRate, frequency, amplitude)) return status::InvalidArgument;
    if (!IsWidth(bits, 32)) return Fail(status::NotSupported, "bits is %u, not 8, 16, 24 or 32", bits);
    const uint32_t frames = CountFrames(length, {channels, bits, sampleRate}, channel);
    if (!frames) return status::InvalidArgument;
    qvmf_audio_dominant_freqency(buffer, bits, channels, sampleRate, frames, channel, frequency, amplitude);
    WriteLog("ORVA_GET_AUDIO_BUFFER_FAST_FOURIER_TRANSFORM_DATA( %f, %f )", *frequency, *amplitude);
    return status::Success;
  });
}

uint32_t ORVA_RESCALE_AUDIO_BUFFER(uint8_t* buffer, uint32_t length, uint32_t channels, uint32_t bits,
                                   uint32_t sampleRate, uint32_t volume) {
  if (!AreSet(buffer, length, channels, bits, sampleRate)) return status::InvalidArgument;
  if (!IsWidth(bits, 16)) return Fail(status::NotSupported, "bits is %u, not 8 or 16", bits);
  RescaleAudio(buffer, length, bits, volume);
  return status::Success;
}

uint32_t ORVA_RESAMPLE_AUDIO_BUFFER(const uint8_t* source, uint32_t sourceLength, uint32_t sourceChannels,
                                    uint32_t sourceBits, uint32_t sourceRate, uint8_t* destination, uint32_t* size,
                                    uint32_t channels, uint32_t bits, uint32_t sampleRate) {
  return Export([&] {
    return ResampleAudio(source, sourceLength, {sourceChannels, sourceBits, sourceRate}, destination, size,
                         {channels, bits, sampleRate});
  });
}
