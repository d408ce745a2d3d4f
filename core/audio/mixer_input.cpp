#include "core/audio/mixer_input.h"

#include "core/api/status.h"
#include "core/runtime/clock.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace orva {

Status MixerInput::Add(PcmBytes pcm, const PcmFormat& pcmFormat) {
  if (const Status failure = converter.Convert(&pcm, pcmFormat, format)) return failure;
  pcm = clock.Stretch(format, pcm);
  if (pcm.empty()) return status::Success; // the converter holds it
  added.Append(pcm, format);
  blocks.push_back({int64_t(ORVA_QUERY_SYSTEM_TIME()), pcm.size()});
  newBytes += pcm.size();
  return status::Success;
}

PcmBytes MixerInput::Take(size_t length) {
  const PcmBytes oldest = Held().first(std::min(length, Held().size()));
  added.DropFirst(oldest.size());
  size_t left = Held().empty() ? SIZE_MAX : oldest.size(); // The store may have dropped some.
  auto next = blocks.begin();
  for (; next != blocks.end() && next->length <= left; ++next) left -= next->length;
  if (next != blocks.end()) next->length -= left;
  blocks.erase(blocks.begin(), next);
  return oldest;
}

void MixerInput::DropNew() {
  added.DropLast(newBytes);
  for (; newBytes; blocks.pop_back()) newBytes -= blocks.back().length;
}

void MixerInput::DropOld() {
  constexpr int64_t Longest = 5 * TicksPerSecond;
  const auto age = [&] { return blocks.empty() ? 0 : int64_t(ORVA_QUERY_SYSTEM_TIME()) - blocks[0].arrival; };
  while (age() > Longest && DurationOf(Held().size(), format) < 2 * age()) Take(blocks[0].length);
}

void MixerInput::PlaceAdded(const Stamp& mix, int64_t zero, int64_t mixedUntil, int64_t passed) {
  missing += passed;
  if (missing > patience && late.Waits()) late.Release(int64_t(mix.time)), missing = 0;
  PcmBytes rest = Held();
  mixed = mixedUntil;
  for (const Block& block : blocks) {
    const PcmBytes pcm = rest.first(std::min(block.length, rest.size()));
    const int64_t duration = DurationOf(pcm.size(), format);
    rest = rest.subspan(pcm.size());
    if (!late.Waits()) missing = 0;
    if (duration <= LongestBlock)
      late.Push(pcm, {uint64_t(zero + block.arrival - duration), 0, mix.section, /*isArrival=*/true}, duration);
    else
      late.Release(), Place(pcm, mix); // it was fed ahead, and begins when it comes
  }
  Take(SIZE_MAX);
  EndMix();
}

void MixerInput::Place(PcmBytes pcm, const Stamp& stamp) {
  constexpr int64_t Jitter = TicksPerSecond / 20;
  if (!end.IsForOutput() && placed.Duration(format) > Jitter)
    end = stamp.At(placed.End(format)); // what was fed ahead goes on
  const int64_t lateness = int64_t(stamp.time - end.time), duration = DurationOf(pcm.size(), format);
  const bool runsOn = end.IsForOutput() && lateness <= Jitter;
  if (runsOn) clock.Compare(int64_t(stamp.time), lateness);
  uint64_t begin = runsOn ? end.time : stamp.time;
  // The mix has gone on without a long block, which is whole all the same.
  if (const int64_t missed = mixed - int64_t(begin); missed > 0 && missed <= duration) begin = uint64_t(mixed);
  placed.Append(pcm, begin, Jitter, format);
  end = stamp.At(begin + uint64_t(duration));
  end.isArrival = false; // it follows the clock by itself
  if (std::abs(int64_t(end.time - placed.End(format))) < Jitter) end.time = placed.End(format); // rounding adds up
  missing = 0;
}

} // namespace orva
