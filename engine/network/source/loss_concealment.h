// A LossConcealer fills the holes that lost packets leave in the audio of a call. As browsers do, it lets the last
// period of the audio go on and fade, and blends it with what comes next.
#pragma once

#include "engine/api/media_types.h"
#include "engine/ticks.h"

#include <optional>
#include <span>
#include <vector>

namespace orva::source {

// Returns how many blocks of audio are missing before one that has this time: none after a pause.
int64_t MissingBlocks(std::optional<int64_t> due, int64_t time, int64_t duration);

class LossConcealer {
 public:
  // Takes the next block of 16-bit PCM, whose start it may change. Returns what belongs before it, as a rule nothing.
  // That is valid until the next call.
  std::span<uint8_t> Bridge(const PcmFormat& format, int64_t time, std::span<uint8_t> block);

 private:
  void Continue(size_t count);
  size_t FindPeriod() const;
  size_t Frames(Ticks length) const { return size_t(length.count() * int64_t(format.sampleRate) / TicksPerSecond); }

  PcmFormat format;
  std::optional<int64_t> next;    // when the next block is due
  std::vector<int16_t> latest;    // samples of all channels
  std::vector<int16_t> continued; // what goes on behind them
};

} // namespace orva::source
