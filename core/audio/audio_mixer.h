// An AudioMixer adds up to sixteen streams of PCM into one. Its owner must let in one thread at a time.
#pragma once

#include "core/audio/pcm.h"

#include <array>

namespace orva {

class AudioMixer {
 public:
  static constexpr uint32_t Inputs = 16;

  explicit AudioMixer(const PcmFormat& format) : format(format) {}

  // This fails when the PCM can't be converted to the mixer's format.
  Status Add(uint32_t input, PcmBytes pcm, const PcmFormat& pcmFormat);
  // Inputs whose clock runs away from that of the first input are shortened or lengthened by a few samples.
  void KeepInSync();
  // The result is as long as the shortest input that isn't empty, and clipped where it is too loud. It is valid until
  // the next call.
  PcmBytes Mix();

 private:
  struct Input {
    PcmConverter converter;
    PcmStore store;
    uint64_t totalBytes = 0; // bytes that were ever added
  };

  PcmFormat format;
  std::array<Input, Inputs> inputs;
  std::vector<uint8_t> mix;
};

} // namespace orva
