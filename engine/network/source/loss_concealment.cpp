/*
 * Guesses the sound that lost blocks would have held from the audio just before them. Bridge takes
 * a call's blocks in order, counts the missing ones from the time at which the next was due, and
 * has Continue repeat the period that FindPeriod finds. It returns the part for the hole and
 * blends the rest into the start of the new block. The history and the due time carry over between
 * calls, and a change of format clears both.
 */
#include "engine/network/source/loss_concealment.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace orva::source {
namespace {

using namespace std::chrono_literals;

constexpr Ticks LongestHole = 100ms; // after a longer one, the audio would have faded
constexpr Ticks ShortestPeriod = 2500us, LongestPeriod = 15ms, Compared = 10ms, Remembered = LongestPeriod + Compared;
constexpr Ticks FullLevel = 20ms, Faded = 80ms, Blend = 4ms;

} // namespace

// The times are not exact, so whole blocks are missing or none.
int64_t MissingBlocks(std::optional<int64_t> due, int64_t time, int64_t duration) {
  // With blocks of 10 ms, one that comes 19 ms after it was due gives 1.9, so two are missing; 4
  // ms gives 0.4, so none is.
  const int64_t missing = due && duration ? std::llround(double(time - *due) / double(duration)) : 0;
  return missing > 0 && Ticks(missing * duration) <= LongestHole ? missing : 0;
}

std::span<uint8_t> LossConcealer::Bridge(const PcmFormat& newFormat, int64_t time, std::span<uint8_t> block) {
  const size_t size = block.size() / sizeof(int16_t);
  if (newFormat.bitsPerSample != 16 || !size) return {};
  if (std::exchange(format, newFormat) != newFormat) latest.clear(), next.reset();
  const std::span samples(reinterpret_cast<int16_t*>(block.data()), size);
  const int64_t duration = int64_t(size / format.channels) * TicksPerSecond / format.sampleRate;

  const int64_t missing = MissingBlocks(next, time, duration);
  const size_t needed = (Frames(Remembered) + 1) * format.channels;
  std::span<uint8_t> bridge;
  if (missing && latest.size() >= needed) {
    const size_t hole = size_t(missing) * size, blend = std::min(Frames(Blend) * format.channels, size);
    Continue(hole + blend);
    for (size_t at = 0; at < blend; ++at) {
      const float share = float(at) / float(blend);
      samples[at] = int16_t(share * samples[at] + (1 - share) * continued[hole + at]);
    }
    bridge = {reinterpret_cast<uint8_t*>(continued.data()), hole * sizeof(int16_t)};
  }
  next = time + duration;
  // The blended samples are kept, so a further hole goes on from what the listener got.
  latest.insert(latest.end(), samples.begin(), samples.end());
  if (latest.size() > needed) latest.erase(latest.begin(), latest.end() - std::ptrdiff_t(needed));
  return bridge;
}

void LossConcealer::Continue(size_t count) {
  const size_t channels = format.channels, period = FindPeriod() * channels, start = latest.size() - period;
  const float fullLevel = float(Frames(FullLevel)), faded = float(Frames(Faded));
  continued.resize(count);
  for (size_t at = 0; at < count; ++at) {
    // Full until 20 ms and silent from 80 ms: at 50 ms, the level is (80 - 50) / 60 = 0.5.
    const float level = std::clamp((faded - float(at / channels)) / (faded - fullLevel), 0.0f, 1.0f);
    continued[at] = int16_t(level * latest[start + at % period]);
  }
}

// Returns the period of the latest audio, in frames: the shift with the highest autocorrelation.
size_t LossConcealer::FindPeriod() const {
  const size_t frames = latest.size() / format.channels, compared = Frames(Compared);
  std::vector<float> mixed(frames);
  for (size_t at = 0; at < latest.size(); ++at) mixed[at / format.channels] += latest[at];
  size_t best = Frames(LongestPeriod);
  float highest = 0;
  for (size_t shift = std::max<size_t>(Frames(ShortestPeriod), 1); shift <= Frames(LongestPeriod); ++shift) {
    float product = 0, energy = 1;
    for (size_t frame = frames - compared; frame < frames; ++frame) {
      product += mixed[frame] * mixed[frame - shift];
      energy += mixed[frame - shift] * mixed[frame - shift];
    }
    // The root of the energy keeps a loud earlier stretch from winning by loudness alone. The
    // energy starts at 1, so silence doesn't divide by zero; then no shift beats 0, and the
    // longest period stays.
    const float likeness = product / std::sqrt(energy);
    if (likeness > highest) highest = likeness, best = shift;
  }
  return best;
}

} // namespace orva::source
