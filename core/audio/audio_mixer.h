// An AudioMixer adds up to sixteen streams of PCM into one. Its owner must let in one thread at a time.
#pragma once

#include "core/audio/mixer_input.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <optional>

namespace orva {

class AudioMixer {
 public:
  static constexpr uint32_t Inputs = 16;

  // A live mix that `mayWait` shows first what a gap was. Else it goes on after a moment.
  explicit AudioMixer(const PcmFormat& format, bool mayWait = true);

  // This fails when the PCM can't be converted to the mixer's format.
  Status Add(uint32_t input, PcmBytes pcm, const PcmFormat& pcmFormat) { return inputs[input].Add(pcm, pcmFormat); }
  // Returns for how long the audio lasts that was added for the next mix; nothing if all inputs are empty.
  std::optional<int64_t> AddedDuration() const;
  void DropAdded() { std::ranges::for_each(inputs, &MixerInput::DropNew); }

  // The result is as long as the shortest input that isn't empty, and clipped where it is too loud. It is valid until
  // the next call.
  PcmBytes Mix();
  // By how much the latest mix begins before its time, because the inputs still had audio from before.
  int64_t Lead() const { return lead; }

  // ---- Live inputs, which begin, rest, stall and end, and whose clocks differ
  using Use = std::function<void(PcmBytes, const Stamp&)>;
  // Mixes what all inputs have brought, which `use` gets with its own time. `stamp` is that of the first sample that
  // was added for the mix. This has a limit: where the first frame, also behind a pause, comes with the backlog of a
  // stall, that audio may lie early by as much.
  void MixInSync(const Stamp& stamp, const Use& use);
  // Ends earlier mixes. Audio of the latest seconds waits with the next one, since some may belong behind the frame.
  void AwaitFirstFrame(const Use& use);
  void MixRest(const Use& use); // of earlier mixes, since the next one is elsewhere, or doesn't come
  void PlaceHeld();             // What was added, but not mixed, belongs to them, too.

 private:
  static constexpr int64_t LongestSilence = 10 * TicksPerSecond; // in a live mix
  void MixUntil(int64_t end, const Use& use);
  void AddToMix(PcmBytes pcm);

  const PcmFormat format;
  const int64_t delay;    // of a live mix
  const int64_t patience; // with an input that usually comes, and is late
  std::deque<MixerInput> inputs;
  std::vector<uint8_t> mix, piece;
  int64_t lead = 0;

  // ---- Of the live mixes, on their line
  Stamp latest; // of the latest one
  int64_t now = 0;
  SampleClock mixedUntil;
  bool rests = true;                 // until there is audio to mix
  int64_t zero = 0, latestClock = 0; // which that of the media clock would be, and when it was mixed, by that clock
};

} // namespace orva
