#include "core/audio/mixer_input.h"

#include "core/api/status.h"
#include "core/runtime/clock.h"
#include "engine/pcm_sample.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace orva {
namespace {

constexpr int64_t Fade = 5 * TicksPerMillisecond; // where audio begins, ends or is left out

} // namespace

MixerInput::MixerInput(const PcmFormat& mixFormat)
    : format(mixFormat), silence(BytesIn(Fade, format), SilenceByte(format)) {}

Status MixerInput::Add(PcmBytes pcm, const PcmFormat& pcmFormat) {
  if (const Status failure = converter.Convert(&pcm, pcmFormat, format)) return failure;
  pcm = stretcher.Apply(format, pcm);
  store.Append(pcm, format);
  added += pcm.size();
  latestBlock = pcm.size();
  hasNew = true;
  const int64_t now = int64_t(ORVA_QUERY_SYSTEM_TIME());
  if (!firstArrival) firstArrival = latestArrival = now;
  // In a pause, the mix stands still, too.
  if (const int64_t gap = now - std::exchange(latestArrival, now); gap > Reserve) missed = gap - Reserve, period = {};
  return status::Success;
}

PcmBytes MixerInput::Take(size_t length) {
  isHeard = true;
  const PcmBytes block = Held().first(std::min(length, Held().size()));
  store.DropFirst(block.size());
  return block;
}

PcmBytes MixerInput::TakeLive(size_t length, int64_t time, int64_t interval) {
  const int64_t duration = DurationOf(length, format);
  if (!isHeard && !Held().empty()) Begin(duration, time, interval);
  if (!isHeard) return {};
  if (Held().size() < length + silence.size()) return End(length, time);
  const PcmBytes block = Take(length);
  FollowClock(duration);
  return block;
}

// The latest blocks of all inputs were captured at the same time. So they are in step when they have the same reserve.
// An input with long blocks needs more.
void MixerInput::Begin(int64_t due, int64_t time, int64_t interval) {
  // It may have been on before the first mix.
  missed = std::max(missed, silentSince ? time - *silentSince : latestArrival - *firstArrival);
  const int64_t reserve = std::max(Reserve, DurationOf(latestBlock, format) - interval + Reserve / 2),
                held = DurationOf(Held().size(), format);
  const bool wasLate = DropLate(held - due - Reserve);
  Blend(silence, store.Held().first(std::min(Held().size(), silence.size())));
  if (!wasLate && held < due + reserve) store.PutSilenceFirst(BytesIn(due + reserve - held, format), format);
  stretcher.MakeUpFor(0, 1);
  period = {};
  isHeard = true;
}

// The rest of the audio is faded out.
PcmBytes MixerInput::End(size_t length, int64_t time) {
  const PcmBytes rest = Take(Held().size());
  length = std::min(length, rest.size());
  const size_t whole = length - std::min(length, silence.size());
  end.assign(length, SilenceByte(format));
  std::ranges::copy(rest.first(whole), end.begin());
  Blend(rest.subspan(whole, length - whole), std::span(end).subspan(whole));
  Rest(time + DurationOf(length, format));
  return end;
}

void MixerInput::Rest(int64_t time) {
  if (std::exchange(isHeard, false)) silentSince = time;
}

// Once a second, what the input has too much or too little is stretched away: its clock drifts.
void MixerInput::FollowClock(int64_t duration) {
  constexpr double StretchedSeconds = 4; // at least
  const int64_t left = DurationOf(Held().size(), format);
  if (std::exchange(hasNew, false) && DropLate(left - Reserve)) return;
  period.least = std::min(period.least, left);
  period.most = std::max(period.most, left);
  period.length += duration;
  if (period.length < TicksPerSecond) return;
  const int64_t surplus = std::min(period.most - Reserve, period.least - Reserve / 2);
  const bool isFedAhead = surplus > LeastAhead || period.most - period.least > LeastAhead;
  stretcher.MakeUpFor(isFedAhead ? 0 : -TicksToSeconds(surplus), StretchedSeconds);
  missed = 0;
  period = {};
}

// Behind a stall, an input brings as much as was missed.
bool MixerInput::DropLate(int64_t surplus) {
  constexpr int64_t Unnoticed = 40 * TicksPerMillisecond, MostDifference = 100 * TicksPerMillisecond;
  if (std::min(surplus, missed) <= Unnoticed || std::abs(surplus - missed) > MostDifference) return false;
  missed = MostDifference; // the rest may still come
  const std::span<uint8_t> held = store.Held();
  const size_t length = BytesIn(surplus, format), fade = std::min(held.size() - length, silence.size());
  Blend(held, held.subspan(length, fade));
  store.DropFirst(length);
  return true;
}

// Fades from one piece of audio to the other, which becomes the result.
void MixerInput::Blend(PcmBytes from, std::span<uint8_t> to) const {
  const uint32_t bytes = format.SampleBytes();
  for (size_t at = 0; at < to.size(); at += bytes) {
    const double share = double(at) / double(to.size());
    StoreSample(int32_t(std::lerp(LoadSample(&from[at], bytes), LoadSample(&to[at], bytes), share)), &to[at], bytes);
  }
}

} // namespace orva
