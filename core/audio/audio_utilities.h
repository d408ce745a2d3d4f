// PCM helpers that recorders, devices and exports share. Stateless; safe from any thread.
#pragma once

#include "companions/engine/media_types.h"
#include "core/api/status.h"

#include <cstdint>

namespace orva {

// `length` passes the capacity in and the bytes written out. On status::BufferTooSmall it holds the needed size.
Status ResampleAudio(const uint8_t* source, uint32_t sourceLength, const PcmFormat& sourceFormat, uint8_t* destination,
                     uint32_t* length, const PcmFormat& destinationFormat);

// Mean distance from silence of one channel, in decibels below full scale. 8 or 16 bits, at least one frame.
double MeasureAudioLevel(const uint8_t* pcm, uint32_t length, const PcmFormat& format, uint32_t channel);

// In place, 8 or 16 bits. Volume 50 changes nothing, 100 doubles; what is too loud is clipped.
void RescaleAudio(uint8_t* pcm, uint32_t length, uint32_t bitsPerSample, uint32_t volume);

// Cleans one or two channels in place; a null session leaves its channel as it is.
inline constexpr uint32_t NoiseSessions = 8;
Status RemoveAudioNoise(void* (&sessions)[NoiseSessions], uint8_t* pcm, uint32_t length, const PcmFormat& format);

// The noise-removal sessions of one stream of audio. One thread at a time.
class NoiseRemover {
 public:
  NoiseRemover() { Reset(); }
  ~NoiseRemover() { Release(); }
  NoiseRemover(const NoiseRemover&) = delete;
  NoiseRemover& operator=(const NoiseRemover&) = delete;

  void Reset(); // forgets the noise it has learned: for a new format
  Status Clean(uint8_t* pcm, uint32_t length, const PcmFormat& format) {
    return RemoveAudioNoise(sessions, pcm, length, format);
  }

 private:
  void Release();
  void* sessions[NoiseSessions] = {};
};

} // namespace orva
