#include "core/audio/audio_utilities.h"

#include "companions/noise/noise.h"
#include "core/api/failure.h"
#include "core/api/status.h"
#include "engine/codecs/rate_converter.h"
#include "engine/pcm_sample.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace orva {
namespace {

constexpr uint32_t MaxChannels = 2;
constexpr uint64_t LargestBuffer = 0x7FFFFFFF;

int16_t ReadAs16(const uint8_t* sample, uint32_t bytes) { return int16_t(LoadSample(sample, bytes) >> 16); }
void WriteFrom16(int16_t value, uint8_t* to, uint32_t bytes) { StoreSample(value << 16, to, bytes); }

} // namespace

bool IsConvertible(const PcmFormat& format) {
  return (format.channels <= MaxChannels && (format.bitsPerSample == 8 || format.bitsPerSample == 16)) ||
         Reject("PCM of %u channels and %u bits: up to %u channels of 8 or 16 bits are supported", format.channels,
                format.bitsPerSample, MaxChannels);
}

void ReadSamples(std::span<const uint8_t> pcm, const PcmFormat& format, uint32_t channels, std::vector<int16_t>& out) {
  const uint32_t bytes = format.SampleBytes();
  const size_t frames = pcm.size() / format.FrameBytes();
  const uint8_t* from = pcm.data();
  const bool isMixed = channels < format.channels;
  out.resize(frames * channels);
  for (int16_t& sample : out) {
    sample = isMixed ? int16_t((ReadAs16(from, bytes) + ReadAs16(from + bytes, bytes)) / 2) : ReadAs16(from, bytes);
    from += isMixed ? 2 * bytes : bytes;
  }
}

void WriteSamples(std::span<const int16_t> samples, uint32_t channels, const PcmFormat& format, uint8_t* out) {
  for (size_t frame = 0; frame < samples.size(); frame += channels)
    for (uint32_t channel = 0; channel < format.channels; ++channel, out += format.SampleBytes())
      WriteFrom16(samples[frame + std::min(channel, channels - 1)], out, format.SampleBytes());
}

Status ResampleAudio(const uint8_t* source, uint32_t sourceLength, const PcmFormat& from, uint8_t* destination,
                     uint32_t* length, const PcmFormat& to) {
  if (!AreSet(source, sourceLength, length, from.channels, from.bitsPerSample, from.sampleRate, to.channels,
              to.bitsPerSample, to.sampleRate))
    return status::InvalidArgument;
  if (!IsConvertible(from) || !IsConvertible(to)) return status::NotSupported;
  const uint32_t frames = sourceLength / from.FrameBytes();
  const uint64_t resizedFrames = uint64_t(frames) * to.sampleRate / from.sampleRate;
  const uint64_t needed = resizedFrames * to.FrameBytes();
  if (needed > LargestBuffer || !frames)
    return Fail(status::InvalidArgument, "%u bytes are less than one sample of each channel, or give more than %u",
                sourceLength, LargestBuffer);
  if (!destination || *length < needed) {
    const uint32_t capacity = std::exchange(*length, uint32_t(needed));
    return TooSmall(destination, capacity, *length);
  }

  std::vector<int16_t> samples;
  ReadSamples({source, sourceLength}, from, from.channels, samples);
  if (resizedFrames != frames)
    samples = ConvertRate(samples, from.channels, from.sampleRate, to.sampleRate, size_t(resizedFrames));
  if (samples.empty() && needed)
    return Fail(status::Failed, "%u Hz can't become %u Hz", from.sampleRate, to.sampleRate);
  WriteSamples(samples, from.channels, to, destination);
  *length = uint32_t(needed); // 0 for less than one sample of the new rate
  return status::Success;
}

double MeasureAudioLevel(const uint8_t* pcm, uint32_t length, const PcmFormat& format, uint32_t channel) {
  const uint32_t bytes = format.bitsPerSample / 8, frames = length / format.channels / bytes;
  uint64_t sum = 0;
  for (size_t i = 0; i < frames; ++i) sum += std::abs(ReadAs16(pcm + (i * format.channels + channel) * bytes, bytes));
  const uint64_t mean = std::max<uint64_t>(sum / frames, 1);
  return 20 * std::log10(double(mean) / 32768);
}

void RescaleAudio(uint8_t* pcm, uint32_t length, uint32_t bitsPerSample, uint32_t volume) {
  const int64_t gain = int64_t(volume) * 512 / 100, limit = int64_t(1) << (bitsPerSample - 1); // 256 changes nothing.
  const uint32_t bytes = bitsPerSample / 8, spare = 32 - bitsPerSample;
  for (uint8_t* at = pcm; at + bytes <= pcm + length; at += bytes) {
    const int64_t scaled = ((LoadSample(at, bytes) >> spare) * gain + 128) >> 8;
    StoreSample(int32_t(std::clamp(scaled, -limit, limit - 1) << spare), at, bytes);
  }
}

Status RemoveAudioNoise(void* (&sessions)[NoiseSessions], uint8_t* pcm, uint32_t length, const PcmFormat& format) {
  if (!AreSet(pcm, length, format.channels, format.bitsPerSample, format.sampleRate)) return status::InvalidArgument;
  if (!IsConvertible(format)) return status::NotSupported;
  const uint32_t frames = length / format.FrameBytes();
  if (!frames) return Fail(status::InvalidArgument, "%u bytes are less than one sample of each channel", length);
  thread_local std::vector<int16_t> row; // so that feeding threads need no memory for each block
  row.resize(frames);
  for (uint32_t channel = 0; channel < format.channels; ++channel) {
    if (!sessions[channel]) continue;
    uint8_t* const first = pcm + channel * format.SampleBytes();
    for (size_t i = 0; i < frames; ++i) row[i] = ReadAs16(first + i * format.FrameBytes(), format.SampleBytes());
    pirv_model_prediction({row.data(), frames * 2, format.sampleRate}, sessions[channel]);
    for (size_t i = 0; i < frames; ++i) WriteFrom16(row[i], first + i * format.FrameBytes(), format.SampleBytes());
  }
  return status::Success;
}

void NoiseRemover::Reset() {
  Release();
  for (uint32_t channel = 0; channel < MaxChannels; ++channel) {
    sessions[channel] = create_pirv_model_session();
    pirv_model_initialize(sessions[channel]);
  }
}

void NoiseRemover::Release() {
  for (void*& session : sessions) {
    pirv_model_release(session);
    delete_pirv_model_session(session);
    session = nullptr;
  }
}

} // namespace orva
