#include "core/audio/audio_utilities.h"

#include "companions/noise/noise.h"
#include "core/api/failure.h"
#include "core/api/status.h"
#include "primitives/prim.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace orva {
namespace {

constexpr uint32_t MaxChannels = 2;
constexpr uint32_t NoiseModelRate = 48000;
constexpr uint64_t LargestBuffer = 0x7FFFFFFF;

// Rows live as long as their thread, because feeding threads resample every block and must not allocate memory for it.
using Row = std::vector<uint8_t>;
struct Scratch {
  Row channels[MaxChannels], resized[MaxChannels], narrow, work;
};
thread_local Scratch scratch;

uint64_t ScaledCount(uint64_t samples, uint32_t from, uint32_t to) { return samples * to / from; }

template <class Sample>
void ReadChannel(const uint8_t* pcm, uint32_t channel, uint32_t channels, uint32_t frames, Row& row) {
  row.resize(size_t(frames) * sizeof(Sample));
  for (uint32_t i = 0; i < frames; ++i)
    std::memcpy(&row[i * sizeof(Sample)], pcm + (size_t(i) * channels + channel) * sizeof(Sample), sizeof(Sample));
}

template <class Sample>
void WriteChannel(const Row& row, uint32_t channel, uint32_t channels, uint32_t frames, uint8_t* pcm) {
  for (uint32_t i = 0; i < frames; ++i)
    std::memcpy(pcm + (size_t(i) * channels + channel) * sizeof(Sample), &row[i * sizeof(Sample)], sizeof(Sample));
}

// A channel is treated as an image of one row, so resizing it changes the sample rate.
bool ResizeRow(Row& source, uint32_t bytesPerSample, uint32_t from, uint32_t to, Row& destination) {
  if (from == to) {
    destination.swap(source);
    return true;
  }
  destination.resize(size_t(to) * bytesPerSample);
  const double factor = double(to) / from;
  const int n = int(from), m = int(to);
  // The resize of bytes interpolates only in images of two rows or more. A step of 0 makes both of them this one.
  constexpr int rows = 2, step = 0;
  if (bytesPerSample == 1)
    return PrimResize8uC1(source.data(), n, rows, step, 0, 0, n, 1, destination.data(), m, m, 1, factor, 1.0,
                          PrimLinear) >= 0;
  int bytes = 0;
  if (PrimResizeShiftGetBufferSize(0, 0, n, 1, 0, 0, m, 1, 1, PrimLinear, &bytes) < 0) return false;
  scratch.work.resize(size_t(bytes));
  return PrimResizeShift16sC1(reinterpret_cast<const int16_t*>(source.data()), n, 1, 2 * n, 0, 0, n, 1,
                              reinterpret_cast<int16_t*>(destination.data()), 2 * m, 0, 0, m, 1, factor, 1.0, 0.0, 0.0,
                              PrimLinear, scratch.work.data()) >= 0;
}

int16_t ReadAs16(const uint8_t* sample, uint32_t bytesPerSample) {
  if (bytesPerSample == 1) return int16_t((*sample - 128) * 256);
  int16_t value;
  std::memcpy(&value, sample, 2);
  return value;
}

void WriteFrom16(int16_t value, uint8_t* to, uint32_t bytesPerSample) {
  if (bytesPerSample == 2)
    std::memcpy(to, &value, 2);
  else
    *to = uint8_t(std::clamp(value / 256 + 128, 0, 255));
}

bool IsPcm(const PcmFormat& format) {
  return (format.channels <= MaxChannels && (format.bitsPerSample == 8 || format.bitsPerSample == 16)) ||
         Reject("PCM of %u channels and %u bits: up to %u channels of 8 or 16 bits are supported", format.channels,
                format.bitsPerSample, MaxChannels);
}

} // namespace

Status ResampleAudio(const uint8_t* source, uint32_t sourceLength, const PcmFormat& from, uint8_t* destination,
                     uint32_t* length, const PcmFormat& to) {
  if (!AreSet(source, sourceLength, length, from.channels, from.bitsPerSample, from.sampleRate, to.channels,
              to.bitsPerSample, to.sampleRate))
    return status::InvalidArgument;
  if (!IsPcm(from) || !IsPcm(to)) return status::NotSupported;
  const uint32_t sourceBytes = from.bitsPerSample / 8, bytes = to.bitsPerSample / 8;
  const uint32_t frames = sourceLength / from.FrameBytes();
  const uint64_t resizedFrames = ScaledCount(frames, from.sampleRate, to.sampleRate);
  const uint64_t needed = resizedFrames * to.FrameBytes();
  if (needed > LargestBuffer || !frames)
    return Fail(status::InvalidArgument, "%u bytes are less than one sample of each channel, or give more than %u",
                sourceLength, LargestBuffer);
  if (!destination || *length < needed) {
    const uint32_t capacity = std::exchange(*length, uint32_t(needed));
    return TooSmall(destination, capacity, *length);
  }
  *length = uint32_t(needed);
  if (!needed) return status::Success; // This happens with less than one sample of the new rate.

  for (uint32_t channel = 0; channel < std::min(from.channels, to.channels); ++channel) {
    const auto read = sourceBytes == 1 ? ReadChannel<uint8_t> : ReadChannel<int16_t>;
    read(source, channel, from.channels, frames, scratch.channels[channel]);
    if (!ResizeRow(scratch.channels[channel], sourceBytes, frames, uint32_t(resizedFrames), scratch.resized[channel]))
      return Fail(status::Failed, "%u samples could not be resampled to %u", frames, resizedFrames);
  }
  for (uint32_t channel = 0; channel < to.channels; ++channel) {
    const Row& row = scratch.resized[from.channels == to.channels ? channel : 0];
    uint8_t* out = destination + channel * bytes;
    for (size_t i = 0; i < resizedFrames; ++i, out += to.FrameBytes())
      WriteFrom16(ReadAs16(&row[i * sourceBytes], sourceBytes), out, bytes);
  }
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
  const int64_t gain = int64_t(volume) * 512 / 100; // 256 changes nothing.
  const auto scale = [&](int64_t sample, int64_t limit) {
    return std::clamp((sample * gain + 128) >> 8, -limit, limit - 1);
  };
  if (bitsPerSample == 8)
    for (size_t i = 0; i < length; ++i) pcm[i] = uint8_t(scale(pcm[i] - 128, 128) + 128);
  else
    for (size_t i = 0; i + 1 < length; i += 2) WriteFrom16(int16_t(scale(ReadAs16(pcm + i, 2), 32768)), pcm + i, 2);
}

namespace {

// These functions convert between a channel's own form and the row of 16 bits at 48 kHz that the model cleans.
void WidenForModel(Row& row, const PcmFormat& format, uint32_t frames, uint32_t modelFrames, Row& model) {
  if (format.bitsPerSample == 16) {
    ResizeRow(row, 2, frames, modelFrames, model);
    return;
  }
  Row& narrow = scratch.narrow;
  ResizeRow(row, 1, frames, modelFrames, narrow);
  model.resize(size_t(modelFrames) * 2);
  PrimScale8u16sC1(narrow.data(), int(modelFrames), reinterpret_cast<int16_t*>(model.data()), int(2 * modelFrames),
                   int(modelFrames), 1);
}

void NarrowFromModel(Row& model, const PcmFormat& format, uint32_t frames, uint32_t modelFrames, Row& row) {
  if (format.bitsPerSample == 16) {
    ResizeRow(model, 2, modelFrames, frames, row);
    return;
  }
  constexpr int RoundToNearest = 2;
  Row& narrow = scratch.narrow;
  narrow.resize(modelFrames);
  PrimScale16s8uC1(reinterpret_cast<const int16_t*>(model.data()), int(2 * modelFrames), narrow.data(),
                   int(modelFrames), int(modelFrames), 1, RoundToNearest);
  ResizeRow(narrow, 1, modelFrames, frames, row);
}

} // namespace

Status RemoveAudioNoise(void* (&sessions)[NoiseSessions], uint8_t* pcm, uint32_t length, const PcmFormat& format) {
  if (!AreSet(pcm, length, format.channels, format.bitsPerSample, format.sampleRate)) return status::InvalidArgument;
  if (!IsPcm(format)) return status::NotSupported;
  const uint32_t frames = length / format.FrameBytes();
  const uint64_t modelFrames = ScaledCount(frames, format.sampleRate, NoiseModelRate);
  if (!frames || !modelFrames || modelFrames * 2 > LargestBuffer)
    return Fail(status::InvalidArgument, "%u bytes at %u Hz are too few or too many for the noise removal", length,
                format.sampleRate);
  for (uint32_t channel = 0; channel < format.channels; ++channel) {
    if (!sessions[channel]) continue;
    Row &row = scratch.channels[channel], &model = scratch.resized[channel];
    const bool isWide = format.bitsPerSample == 16;
    (isWide ? ReadChannel<int16_t> : ReadChannel<uint8_t>)(pcm, channel, format.channels, frames, row);
    WidenForModel(row, format, frames, uint32_t(modelFrames), model);
    pirv_model_prediction({reinterpret_cast<int16_t*>(model.data()), uint32_t(modelFrames) * 2}, sessions[channel]);
    NarrowFromModel(model, format, frames, uint32_t(modelFrames), row);
    (isWide ? WriteChannel<int16_t> : WriteChannel<uint8_t>)(row, channel, format.channels, frames, pcm);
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
