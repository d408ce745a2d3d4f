// An AudioMixer adds up to sixteen streams of PCM into one. Its owner must let in one thread at a time.
#pragma once

#include "core/audio/mixer_input.h"

#include <optional>

namespace orva {

class AudioMixer {
 public:
  static constexpr uint32_t Inputs = 16;

  explicit AudioMixer(const PcmFormat& format);

  // This fails when the PCM can't be converted to the mixer's format.
  Status Add(uint32_t input, PcmBytes pcm, const PcmFormat& pcmFormat);
  // Returns for how long the audio lasts that was added for the next mix; nothing if all inputs are empty.
  std::optional<int64_t> TakeAddedDuration();

  // The result is as long as the shortest input that isn't empty, and clipped where it is too loud. It is valid until
  // the next call.
  PcmBytes Mix();
  // The same for live inputs, which begin, rest, stall and end, and whose clocks differ. `time` is that of the first
  // sample that was added for the mix, and says how much is mixed.
  PcmBytes MixInSync(int64_t time);
  // By how much the latest mix begins before its time, because the inputs still had audio from before.
  int64_t Lead() const { return lead; }

 private:
  int64_t LeftOver() const;
  bool IsOneAlone() const;
  void BeginMix(size_t length);
  void AddToMix(PcmBytes pcm);

  PcmFormat format;
  std::vector<MixerInput> inputs;
  std::vector<uint8_t> mix;
  int64_t lead = 0, leftOver = 0;
  int64_t added = 0, interval = 0;   // for the next mix, and for each live one
  std::optional<int64_t> mixedUntil; // at this time
};

} // namespace orva
