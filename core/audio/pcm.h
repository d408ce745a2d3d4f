// Helpers for interleaved PCM: durations, silence, a FIFO, format conversion.
#pragma once

#include "core/audio/audio_utilities.h"
#include "core/stamp.h"

#include <span>
#include <vector>

namespace orva {

using PcmBytes = std::span<const uint8_t>;

// Whole bytes per sample, and a plausible channel count and rate.
bool IsPcmFormat(const PcmFormat& format);

inline uint32_t BytesPerSecond(const PcmFormat& format) { return format.FrameBytes() * format.sampleRate; }
inline int64_t DurationOf(size_t bytes, const PcmFormat& format) {
  return int64_t(bytes) * TicksPerSecond / BytesPerSecond(format);
}
// To the nearest whole frame, that is, one sample of every channel.
inline size_t BytesIn(int64_t duration, const PcmFormat& format) {
  return size_t((duration * format.sampleRate + TicksPerSecond / 2) / TicksPerSecond) * format.FrameBytes();
}
// As many whole frames as fit, one at least.
inline uint32_t WholeFrames(uint32_t bytes, const PcmFormat& format) {
  return bytes < format.FrameBytes() ? format.FrameBytes() : bytes - bytes % format.FrameBytes();
}
inline uint8_t SilenceByte(const PcmFormat& format) { return format.bitsPerSample == 8 ? 0x80 : 0; }

// What is dropped or repeated at a time to keep two clocks in step: too little to be heard.
inline uint32_t DriftStepBytes(const PcmFormat& format) { return WholeFrames(16, format); }

// A FIFO of PCM. A host may queue a whole piece of music ahead; the oldest audio is dropped only beyond 256 MB.
class PcmStore {
 public:
  void Append(PcmBytes pcm, const PcmFormat& format);
  PcmBytes Held() const { return PcmBytes(bytes).subspan(first); }
  void DropFirst(size_t length) { first += length; }
  void DropLast(size_t length) { bytes.resize(bytes.size() - length); }
  void RepeatLast(size_t length);

 private:
  std::vector<uint8_t> bytes;
  size_t first = 0; // what is before it is used up
};

// Brings one continuous stream to a format, block by block, without losing the fraction of a sample at each block's
// end.
class PcmConverter {
 public:
  // `*pcm` becomes the converted audio, valid until the next call; it stays when the formats are equal.
  Status Convert(PcmBytes* pcm, const PcmFormat& from, const PcmFormat& to);

 private:
  std::vector<uint8_t> converted;
  uint64_t remainder = 0; // of the division by the source's rate
};

} // namespace orva
