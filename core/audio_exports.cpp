// Exports on PCM buffers of the host.
#include "core/audio_utilities.h"
#include "core/dominant_frequency.h"
#include "core/export.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

using namespace orva;

namespace {

// One channel of an interleaved buffer, with silence at 0.
class Channel {
 public:
  Channel(const uint8_t* buffer, uint32_t length, const PcmFormat& format, uint32_t channel)
      : bytes(format.bitsPerSample / 8),
        step(format.FrameBytes()),
        first(buffer + size_t(channel) * bytes),
        frames(length / step) {}
  uint32_t Frames() const { return frames; }
  int32_t operator[](uint32_t i) const {
    const uint8_t* at = first + size_t(i) * step;
    if (bytes == 1) return *at - 128;
    int16_t value;
    std::memcpy(&value, at, 2);
    return value;
  }

 private:
  uint32_t bytes, step;
  const uint8_t* first;
  uint32_t frames;
};

// Of a request about one channel: arguments first, then what is supported.
uint32_t Check(const uint8_t* buffer, uint32_t length, const PcmFormat& format, uint32_t channel) {
  if (!buffer || !length || !format.IsSet() || channel >= format.channels) return status::InvalidArgument;
  if (format.bitsPerSample != 8 && format.bitsPerSample != 16)
    return format.bitsPerSample > 16 ? status::NotSupported : status::InvalidArgument;
  return length < format.FrameBytes() ? status::InvalidArgument : status::Success;
}

} // namespace

uint32_t ORVA_GET_AUDIO_BUFFER_VOLUME_DB(const uint8_t* buffer, uint32_t length, uint32_t channels, uint32_t bits,
                                         uint32_t sampleRate, uint32_t channel, double* decibels) {
  return Export([&]() -> uint32_t {
    const PcmFormat format = {channels, bits, sampleRate};
    if (!decibels) return status::InvalidArgument;
    if (const uint32_t result = Check(buffer, length, format, channel)) return result;
    const Channel samples(buffer, length, format, channel);
    uint64_t sum = 0;
    for (uint32_t i = 0; i < samples.Frames(); ++i) sum += uint64_t(std::abs(samples[i]));
    const uint64_t mean = std::max<uint64_t>(sum / samples.Frames(), 1);
    *decibels = 20 * std::log10(double(mean) / (bits == 8 ? 128.0 : 32768.0));
    return status::Success;
  });
}

uint32_t ORVA_GET_AUDIO_BUFFER_FAST_FOURIER_TRANSFORM_DATA(const uint8_t* buffer, uint32_t length, uint32_t channels,
                                                           uint32_t bits, uint32_t sampleRate, uint32_t channel,
                                                           double* frequency, double* amplitude) {
  return Export([&]() -> uint32_t {
    const PcmFormat format = {channels, bits, sampleRate};
    if (!frequency || !amplitude) return status::InvalidArgument;
    if (const uint32_t result = Check(buffer, length, format, channel)) return result;
    const Channel samples(buffer, length, format, channel);
    std::vector<double> row(samples.Frames());
    for (uint32_t i = 0; i < samples.Frames(); ++i) row[i] = samples[i] / (bits == 8 ? 128.0 : 32768.0);
    const Tone tone = FindDominantTone(row, sampleRate);
    *frequency = tone.frequency;
    *amplitude = tone.amplitude;
    WriteLog("ORVA_GET_AUDIO_BUFFER_FAST_FOURIER_TRANSFORM_DATA( %f, %f )", *frequency, *amplitude);
    return status::Success;
  });
}

uint32_t ORVA_RESCALE_AUDIO_BUFFER(uint8_t* buffer, uint32_t length, uint32_t channels, uint32_t bits,
                                   uint32_t sampleRate, uint32_t volume) {
  return Export([&]() -> uint32_t {
    if (!buffer || !length || !channels || !bits || !sampleRate) return status::InvalidArgument;
    if (bits > 16) return status::NotSupported;
    const int64_t gain = int64_t(volume) * 512 / 100; // 256 = unchanged
    const auto scale = [&](int64_t sample, int64_t low, int64_t high) {
      return std::clamp((sample * gain + 128) >> 8, low, high);
    };
    if (bits == 8) {
      for (uint32_t i = 0; i < length; ++i) buffer[i] = uint8_t(scale(buffer[i] - 128, -128, 127) + 128);
    } else if (bits == 16) {
      for (uint32_t i = 0; i + 1 < length; i += 2) {
        int16_t sample;
        std::memcpy(&sample, buffer + i, 2);
        sample = int16_t(scale(sample, -32768, 32767));
        std::memcpy(buffer + i, &sample, 2);
      }
    }
    return status::Success;
  });
}

uint32_t ORVA_RESAMPLE_AUDIO_BUFFER(const uint8_t* source, uint32_t sourceLength, uint32_t sourceChannels,
                                    uint32_t sourceBits, uint32_t sourceRate, uint8_t* destination, uint32_t* size,
                                    uint32_t channels, uint32_t bits, uint32_t sampleRate) {
  return Export([&]() -> uint32_t {
    return ResampleAudio(source, sourceLength, {sourceChannels, sourceBits, sourceRate}, destination, size,
                         {channels, bits, sampleRate});
  });
}
