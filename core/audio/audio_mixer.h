// AudioMixer: adds up to sixteen streams of PCM into one. Its owner serializes the calls.
#pragma once

#include "core/audio/pcm.h"

#include <array>

namespace orva {

class AudioMixer {
 public:
  static constexpr uint32_t Inputs = 16;

  explicit AudioMixer(const PcmFormat& format) : format(format) {}

  // Fails when the PCM cannot be converted to the mixer's format.
  Status Add(uint32_t input, PcmBytes pcm, const PcmFormat& pcmFormat);
  // Inputs whose clock runs away from that of the first input are shortened or lengthened by a few samples.
  void KeepInSync();
  // As much as the shortest input that isn't empty holds, clipped where it is too loud. Valid until the next call.
  PcmBytes Mix();

 private:
  struct Input {
    PcmConverter converter;
    PcmStore store;
    uint64_t totalBytes = 0; // ever added
  };

  PcmFormat format;
  std::array<Input, Inputs> inputs;
  std::vector<uint8_t> mix;
};

} // namespace orva
