// An AudioMixer adds up to sixteen streams of PCM into one. Its owner must let in one thread at a time.
#pragma once

#include "core/audio/mixer_input.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

namespace orva {

class AudioMixer {
 public:
  static constexpr uint32_t Inputs = 16;

  explicit AudioMixer(const PcmFormat& format);

  // This fails when the PCM can't be converted to the mixer's format.
  Status Add(uint32_t input, PcmBytes pcm, const PcmFormat& pcmFormat);
  // The result is as long as the shortest input that isn't empty, and clipped where it is too loud. It is valid until
  // the next call.
  PcmBytes Mix();
  // The same for live inputs, which begin, pause, stall and end, and whose clocks differ. `time` is the host's. The
  // slowest clock sets the pace. The mix waits a moment for an input that lacks audio, and leaves out audio that then
  // comes too late. An input that begins with more than 100 ms in hand is fed ahead, and keeps that delay.
  PcmBytes MixInSync(int64_t time);
  // By how much the latest mix begins before what was added for it, because the inputs still had audio from before.
  int64_t Lead() const { return lead; }

 private:
  size_t LeastReady(bool isHeard) const;
  int64_t LeftOver() const;
  void BeginMix(size_t length);
  void AddToMix(PcmBytes pcm);

  void Advance(int64_t time);
  void CompareInputs();
  size_t BytesDue();
  bool IsToWait();

  PcmFormat format;
  std::vector<MixerInput> inputs;
  std::vector<uint8_t> mix;
  int64_t lead = 0, leftOver = 0;

  // The rest is for live inputs.
  int64_t hostTime = 0, now = 0; // `now` follows the host's time, but never jumps
  int64_t mixedTime = 0;         // so far
  int64_t mixedAt = 0;
  std::optional<int64_t> waitsSince;
  int waits = 0;
  // The inputs are compared once a second.
  int64_t periodStart = 0, periodEnd = 0, calls = 0;
  int64_t interval = TicksPerSecond / 50; // of the calls
  std::optional<int64_t> newestAge;       // of the input that brings its audio soonest
};

// The inputs have blocks of different lengths, so a mix is sometimes longer and sometimes shorter than the time since
// the last one. MixedTimes makes each mix begin where the last one ended, and follows the host's time slowly, unless
// that shows that something is missing.
class MixedTimes {
 public:
  Stamp Join(Stamp stamp, int64_t duration, int64_t lead) {
    constexpr int64_t Jitter = TicksPerSecond / 10, Settling = 10 * TicksPerSecond;
    const int64_t gap = int64_t(stamp.time - end.time) - lead;
    if (stamp.section == end.section && std::abs(gap) < Jitter)
      stamp = stamp.At(end.time + uint64_t(gap * std::min(duration, Settling) / Settling));
    end = stamp.Later(duration);
    return stamp;
  }

 private:
  Stamp end;
};

} // namespace orva
