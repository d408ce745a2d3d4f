#include "core/audio/mixer_input.h"

#include "core/api/status.h"
#include "core/runtime/clock.h"
#include "engine/pcm_sample.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace orva {

MixerInput::MixerInput(const PcmFormat& mixFormat)
    : format(mixFormat), silence(BytesIn(Fade, format), SilenceByte(format)) {}

Status MixerInput::Add(PcmBytes pcm, const PcmFormat& pcmFormat) {
  if (const Status failure = converter.Convert(&pcm, pcmFormat, format)) return failure;
  pcm = stretcher.Apply(format, pcm);
  store.Append(pcm, format);
  latestBlock = pcm.size();
  latestArrival = int64_t(ORVA_QUERY_SYSTEM_TIME());
  if (!firstArrival) firstArrival = latestArrival;
  return status::Success;
}

size_t MixerInput::Ready() const {
  const size_t held = Held().size();
  return isHeard ? held - std::min(held, silence.size()) : held;
}

// A microphone may have been on long before the first frame, so that its oldest audio is late. But the host may also
// have fed a whole piece of music, or the input may have paused.
void MixerInput::JudgeFirstAudio() {
  if (!firstArrival) return;
  const int64_t old = DurationOf(Held().size() - std::min(Held().size(), latestBlock), format);
  missed = std::min(latestArrival - *firstArrival, old);
  JudgeLateness(old);
}

void MixerInput::Begin(int64_t wanted) {
  isHeard = true;
  ages = {};
  if (!wanted) return;
  const std::span<uint8_t> held = store.Held();
  Blend(silence, held.first(std::min(held.size(), silence.size())));
  const size_t bytes = BytesIn(wanted, format) + silence.size();
  store.PutSilenceFirst(bytes - std::min(bytes, held.size()), format);
}

PcmBytes MixerInput::Rest(size_t mixLength) {
  if (firstArrival) missed += DurationOf(mixLength, format);
  if (!std::exchange(isHeard, false)) return {};
  end.assign(std::min(mixLength, Held().size()), SilenceByte(format));
  Blend(Held(), end);
  DropFirst(Held().size());
  return end;
}

void MixerInput::NoteAge(int64_t behind) {
  const int64_t age = DurationOf(Ready(), format) + behind;
  ages.least = std::min(ages.least, age);
  ages.most = std::max(ages.most, age);
}

bool MixerInput::IsSteady() const { // false: it is a piece of stored audio that gets shorter
  return isHeard && ages.isWhole && ages.most - ages.least < TicksPerSecond / 2;
}

std::optional<int64_t> MixerInput::SteadyAge() const {
  return IsSteady() && !isFedAhead ? std::optional(ages.most) : std::nullopt;
}

void MixerInput::Judge(std::optional<int64_t> newestAge) {
  stretcher.MakeUpFor(0, 1);
  if (newestAge && IsSteady()) { // the mix waits for long blocks, up to a limit
    const int64_t jitter = ages.most - ages.least;
    JudgeLateness(std::max<int64_t>(ages.most - *newestAge - std::max<int64_t>(jitter - Patience, 0), 0));
  }
  ages = {.isWhole = true};
}

// The mix goes on without an input that stalls. Afterwards the input brings about as much as was missed, which is late.
// Any other audio that it has in hand was fed ahead, such as a file.
void MixerInput::JudgeLateness(int64_t lateness) {
  constexpr int64_t LargestDrift = 50 * TicksPerMillisecond, MostLost = TicksPerSecond;
  constexpr double Settling = 4; // seconds
  const int64_t unpaid = missed - lateness;
  const bool hasHung = !isFedAhead && lateness > LargestDrift && unpaid > -LargestDrift && unpaid < MostLost;
  missed = hasHung ? std::max<int64_t>(unpaid, 0) : 0;
  if (hasHung) LeaveOut(std::exchange(lateness, 0));
  isFedAhead = lateness > LongestJitter;
  if (!isFedAhead) stretcher.MakeUpFor(-TicksToSeconds(lateness), Settling);
}

void MixerInput::LeaveOut(int64_t duration) {
  const std::span<uint8_t> held = store.Held();
  const size_t fade = std::min(held.size(), silence.size()),
               length = std::min(BytesIn(duration, format), held.size() - fade);
  Blend(held, held.subspan(length, fade));
  store.DropFirst(length);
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
