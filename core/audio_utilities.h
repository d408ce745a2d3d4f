// PCM helpers that recorders, devices and exports share. Stateless; safe from any thread.
#pragma once

#include <cstdint>

namespace orva {

struct PcmFormat {
  uint32_t channels = 0, bitsPerSample = 0, sampleRate = 0;
  bool operator==(const PcmFormat&) const = default;
  uint32_t FrameBytes() const { return channels * bitsPerSample / 8; }
  bool IsSet() const { return channels && bitsPerSample && sampleRate; }
};

// `length` is the room in and the bytes out. status::BufferTooSmall writes the needed size and produces nothing.
uint32_t ResampleAudio(const uint8_t* source, uint32_t sourceLength, const PcmFormat& sourceFormat,
                       uint8_t* destination, uint32_t* length, const PcmFormat& destinationFormat);

// Cleans one or two channels in place; a null session leaves its channel as it is.
inline constexpr uint32_t NoiseSessions = 8;
uint32_t RemoveAudioNoise(void* (&sessions)[NoiseSessions], uint8_t* pcm, uint32_t length, const PcmFormat& format);

} // namespace orva
