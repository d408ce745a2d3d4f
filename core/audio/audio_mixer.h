// An AudioMixer adds up to sixteen streams of PCM into one. Its owner must let in one thread at a time.
#pragma once

#include "core/audio/pcm.h"

#include <algorithm>
#include <array>
#include <cstdlib>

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
  size_t LeftOver() const; // bytes that the fullest input keeps for the next mix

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

// The inputs bring blocks of different lengths, so a mix takes now more and now less than was fed since the one before.
// MixedTimes has it join that, unless the host's time says that something is missing.
class MixedTimes {
 public:
  // `leftOver` is what the mixer keeps after this mix.
  Stamp Join(Stamp stamp, int64_t duration, int64_t leftOver) {
    constexpr int64_t Jitter = TicksPerSecond / 10;
    const int64_t gap = int64_t(stamp.time - end.time) - kept;
    if (stamp.section == end.section && std::abs(gap) < Jitter) stamp = stamp.At(end.time);
    end = stamp.Later(duration);
    kept = leftOver;
    return stamp;
  }

 private:
  Stamp end;
  int64_t kept = 0; // was left over when it ended
};

} // namespace orva
