// A MixerInput is one of the streams that an AudioMixer adds up: what was added and is not mixed yet, in the format of
// the mix.
//
// Of a live stream it also knows how late it is, and brings it back into step. Such a stream begins, pauses, stalls,
// and has a clock of its own that drifts. Its owner calls Begin before the first mix that has it, and Rest for the
// first mix without it.
#pragma once

#include "core/audio/pcm.h"
#include "engine/api/pcm_stretcher.h"

#include <optional>

namespace orva {

class MixerInput {
 public:
  static constexpr int64_t Fade = 5 * TicksPerMillisecond;            // where audio begins, ends or is left out
  static constexpr int64_t LongestJitter = 100 * TicksPerMillisecond; // of live blocks
  static constexpr int64_t Patience = 80 * TicksPerMillisecond;       // of a mix, with an input that lacks audio

  explicit MixerInput(const PcmFormat& mixFormat);

  Status Add(PcmBytes pcm, const PcmFormat& pcmFormat);
  PcmBytes Held() const { return store.Held(); }
  void DropFirst(size_t length) { store.DropFirst(length); }

  // ---- Live

  bool HasBrought() const { return firstArrival.has_value(); }
  bool IsHeard() const { return isHeard; } // in the latest mix, so the next one waits for it
  void Forget() { isHeard = false; }
  // Returns how many bytes can be mixed. The last few wait for the next block, so that they can be faded out if none
  // comes.
  size_t Ready() const;

  // What was added before the first mix may be late already.
  void JudgeFirstAudio();
  // The first audio is mixed when there is so much of it; until then with silence before it. 0: at once.
  void Begin(int64_t wanted);
  // The mix goes on without the input. This returns the end of its audio where it was heard, as long as the mix or
  // shorter; it is valid until the next call.
  PcmBytes Rest(size_t mixLength);

  // An input is judged once a second by the age that its audio has when it is mixed: `behind` is by how much the mix is
  // later than the clock.
  void NoteAge(int64_t behind);
  // This is the age to which others are compared; nothing where there is none to rely on.
  std::optional<int64_t> SteadyAge() const;
  void Judge(std::optional<int64_t> newestAge);

 private:
  struct Ages {
    bool isWhole = false; // the input was heard from the start of that second
    int64_t least = INT64_MAX, most = INT64_MIN;
  };

  bool IsSteady() const;
  void JudgeLateness(int64_t lateness);
  void LeaveOut(int64_t duration);
  void Blend(PcmBytes from, std::span<uint8_t> to) const;

  PcmFormat format;
  std::vector<uint8_t> silence; // as long as a fade
  PcmConverter converter;
  PcmStore store;

  std::optional<int64_t> firstArrival; // on the media clock, as is the next
  int64_t latestArrival = 0;
  size_t latestBlock = 0; // its bytes
  bool isHeard = false;
  bool isFedAhead = false; // so that none of it is late
  int64_t missed = 0;      // for so long the mix went on without it since it was judged, in ticks
  Ages ages;
  PcmStretcher stretcher;
  std::vector<uint8_t> end;
};

} // namespace orva
