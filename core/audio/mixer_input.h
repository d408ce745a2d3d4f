// A MixerInput is one of the streams that an AudioMixer adds up: what was added and is not mixed yet, in the format of
// the mix.
//
// A live one begins, rests, stalls, and has a clock of its own. It is heard with 80 ms in hand. Where it lacks audio it
// is silent, and then needs the 80 ms again. If it brings as much as was missed, it had stalled, and that is left out.
// Any other audio that it has in hand was fed ahead, such as a file, and stays whole. This has the limit of LateAudio:
// where something else interrupts an input that is bringing a long backlog, some of its audio is late or lost.
#pragma once

#include "core/audio/pcm.h"
#include "engine/api/pcm_stretcher.h"

#include <limits>
#include <optional>
#include <utility>

namespace orva {

class MixerInput {
 public:
  static constexpr int64_t Reserve = 80 * TicksPerMillisecond;
  static constexpr int64_t LeastAhead = TicksPerSecond / 2; // of audio that was fed ahead

  explicit MixerInput(const PcmFormat& mixFormat);

  Status Add(PcmBytes pcm, const PcmFormat& pcmFormat);
  PcmBytes Held() const { return store.Held(); }
  size_t TakeAdded() { return std::exchange(added, 0); }
  bool HasBrought() const { return firstArrival.has_value(); }
  // These return the audio for a mix of this length, which is valid until the next call. Of a live input it may be
  // shorter. That mix begins at `time`, and as a rule `interval` lies between two of them.
  PcmBytes Take(size_t length);
  PcmBytes TakeLive(size_t length, int64_t time, int64_t interval);
  void Rest(int64_t time); // the mix goes on without it

 private:
  struct Period { // what the input had left behind each mix
    int64_t length = 0, least = std::numeric_limits<int64_t>::max(), most = 0;
  };

  void Begin(int64_t due, int64_t time, int64_t interval);
  PcmBytes End(size_t length, int64_t time);
  void FollowClock(int64_t duration);
  bool DropLate(int64_t surplus);
  void Blend(PcmBytes from, std::span<uint8_t> to) const;

  PcmFormat format;
  std::vector<uint8_t> silence; // as long as a fade
  PcmConverter converter;
  PcmStore store;
  size_t added = 0, latestBlock = 0;
  std::optional<int64_t> firstArrival; // on the media clock, as is the next
  int64_t latestArrival = 0;

  // ---- Live
  bool isHeard = false, hasNew = false;
  std::optional<int64_t> silentSince;
  int64_t missed = 0; // for so long it had brought nothing before, or the mix went on without it
  Period period;
  PcmStretcher stretcher;
  std::vector<uint8_t> end;
};

} // namespace orva
