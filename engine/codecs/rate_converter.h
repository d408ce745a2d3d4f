// Changes the sample rate of 16-bit PCM through a filter, so that no tone comes back as another one.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

struct SwrContext;

namespace orva {

using PcmSamples = std::span<const int16_t>; // interleaved

class RateConverter { // of one stream, block by block
 public:
  RateConverter(uint32_t channels, uint32_t from, uint32_t to);
  // Returns as many frames as are due, valid until the next call. The filter needs some of what follows a sample, so
  // the audio is late by 34 samples of the lower rate, and begins with silence.
  PcmSamples Convert(PcmSamples pcm);

 private:
  const uint32_t channels, from, to;
  const std::shared_ptr<SwrContext> resampler;
  uint64_t remainder = 0; // of the division by the old rate
  std::vector<float> fed, made;
  std::vector<int16_t> converted;
};

// Converts a piece of audio that stands alone, from its first sample to its last. Only the ratio of the rates counts.
// The result has `frames` frames, or none when the rates are too far apart.
std::vector<int16_t> ConvertRate(PcmSamples pcm, uint32_t channels, uint32_t from, uint32_t to, size_t frames);

} // namespace orva
