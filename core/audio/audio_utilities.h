// Recorders, devices and exports share these PCM helpers. They have no state, and are safe from any thread.
#pragma once

#include "core/api/status.h"
#include "engine/api/media_types.h"

#include <cstdint>
#include <span>
#include <vector>

namespace orva {

bool IsConvertible(const PcmFormat& format); // one or two channels of 8 or 16 bits; logs why not
// These two convert such PCM from and to samples of 16 bits. Two channels that are to be one are mixed, and one becomes
// all that are wanted.
void ReadSamples(std::span<const uint8_t> pcm, const PcmFormat& format, uint32_t channels, std::vector<int16_t>& out);
void WriteSamples(std::span<const int16_t> samples, uint32_t channels, const PcmFormat& format, uint8_t* out);

// Converts audio that stands alone; for a stream see PcmConverter. Of two channels, one gets the first.
// `length` passes the capacity in and the bytes written out. On status::BufferTooSmall it holds the needed size.
Status ResampleAudio(const uint8_t* source, uint32_t sourceLength, const PcmFormat& sourceFormat, uint8_t* destination,
                     uint32_t* length, const PcmFormat& destinationFormat);

// The result is the mean distance of one channel from silence, in decibels below full scale. The buffer needs 8 or 16
// bits a sample, and at least one frame.
double MeasureAudioLevel(const uint8_t* pcm, uint32_t length, const PcmFormat& format, uint32_t channel);

// This works in place, on 8 or 16 bits. Volume 50 changes nothing, and 100 doubles. What is too loud is clipped.
void RescaleAudio(uint8_t* pcm, uint32_t length, uint32_t bitsPerSample, uint32_t volume);

// This cleans one or two channels in place. A null session leaves its channel as it is.
inline constexpr uint32_t NoiseSessions = 8;
Status RemoveAudioNoise(void* (&sessions)[NoiseSessions], uint8_t* pcm, uint32_t length, const PcmFormat& format);

// A NoiseRemover has the noise-removal sessions of one stream of audio. Only one thread may use it at a time.
class NoiseRemover {
 public:
  // The output is delayed by this much, and begins with silence.
  static constexpr int64_t Delay = TicksPerSecond / 50;

  NoiseRemover() { Reset(); }
  ~NoiseRemover() { Release(); }
  NoiseRemover(const NoiseRemover&) = delete;
  NoiseRemover& operator=(const NoiseRemover&) = delete;

  void Reset(); // For a new format, this forgets the noise that has been learned.
  Status Clean(uint8_t* pcm, uint32_t length, const PcmFormat& format) {
    return RemoveAudioNoise(sessions, pcm, length, format);
  }

 private:
  void Release();
  void* sessions[NoiseSessions] = {};
};

} // namespace orva
