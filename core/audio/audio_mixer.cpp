#include "core/audio/audio_mixer.h"

#include "core/api/status.h"
#include "core/runtime/clock.h"
#include "engine/pcm_sample.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace orva {
namespace {

constexpr int64_t Seam = 5 * TicksPerMillisecond;            // of a source that begins, ends or leaves something out
constexpr int64_t Patience = 80 * TicksPerMillisecond;       // for an input that lacks sound
constexpr int64_t LongestBlock = TicksPerSecond / 4;         // of an input that isn't fed far ahead
constexpr int64_t LongestJitter = 100 * TicksPerMillisecond; // of live blocks

// Samples of one byte are unsigned, and all wider ones are signed.
template <int Bytes>
void AddSamples(const uint8_t* addend, std::span<uint8_t> sum) {
  constexpr int64_t Limit = int64_t(1) << (8 * Bytes - 1);
  constexpr uint32_t ZeroBit = Bytes == 1 ? 0x80 : 0;
  constexpr int Unused = 32 - 8 * Bytes;
  const auto read = [](const uint8_t* sample) {
    uint32_t bits = 0;
    std::memcpy(&bits, sample, Bytes);
    return int64_t(int32_t((bits ^ ZeroBit) << Unused) >> Unused);
  };
  for (size_t i = 0; i < sum.size(); i += Bytes) {
    const uint32_t bits = uint32_t(std::clamp(read(&sum[i]) + read(addend + i), -Limit, Limit - 1)) ^ ZeroBit;
    std::memcpy(&sum[i], &bits, Bytes);
  }
}

constexpr decltype(&AddSamples<1>) addersByWidth[] = {AddSamples<1>, AddSamples<2>, AddSamples<3>, AddSamples<4>};

} // namespace

AudioMixer::AudioMixer(const PcmFormat& format) : format(format), silence(BytesIn(Seam, format), SilenceByte(format)) {}

Status AudioMixer::Add(uint32_t index, PcmBytes pcm, const PcmFormat& pcmFormat) {
  Input& input = inputs[index];
  if (const Status failure = input.converter.Convert(&pcm, pcmFormat, format)) return failure;
  pcm = input.stretcher.Apply(format, pcm);
  input.store.Append(pcm, format);
  input.latestBlock = pcm.size();
  const auto arrival = int64_t(ORVA_QUERY_SYSTEM_TIME());
  if (!input.firstArrival) input.firstArrival = arrival;
  if (!now) input.missed = arrival - *input.firstArrival; // there is no mix yet
  return status::Success;
}

PcmBytes AudioMixer::Mix() {
  for (Input& input : inputs) input.isHeard = false; // in sync
  const size_t length = LeastReady(/*isHeard=*/false);
  BeginMix(length);
  for (Input& input : inputs) {
    if (!length || input.store.Held().empty()) continue;
    AddToMix(input.store.Held());
    input.store.DropFirst(length);
  }
  lead = std::exchange(leftOver, LeftOver());
  return mix;
}

void AudioMixer::BeginMix(size_t length) {
  mix.reserve(BytesPerSecond(format));
  mix.assign(length, SilenceByte(format));
}

void AudioMixer::AddToMix(PcmBytes pcm) { addersByWidth[format.bitsPerSample / 8 - 1](pcm.data(), mix); }

int64_t AudioMixer::LeftOver() const {
  int64_t most = 0;
  for (const Input& input : inputs)
    if (const int64_t held = DurationOf(input.store.Held().size(), format); held < LongestBlock)
      most = std::max(most, held);
  return most;
}

// ---- Live inputs

PcmBytes AudioMixer::MixInSync(int64_t time) {
  if (!now)
    for (Input& input : inputs) JudgeFirstSound(input);
  Advance(time);
  CompareAges();
  const int64_t fresh = newest ? *newest - mixedTime + now : 0; // what an input has ready whose latest block has come
  lead = newest ? std::clamp<int64_t>(fresh + Seam - interval, 0, LeftOver()) : leftOver;
  leftOver = LeftOver();
  const bool isUnderWay = LeastReady(/*isHeard=*/true);
  const size_t length = BytesDue();
  BeginMix(length);
  if (!length) return {};
  const int64_t duration = DurationOf(length, format);
  for (Input& input : inputs) {
    if (!Ready(input)) {
      if (input.firstArrival) DoWithout(input, length);
      continue;
    }
    if (!input.isHeard) Begin(input, isUnderWay ? std::clamp(fresh, duration, duration + LongestJitter) : 0);
    AddToMix(input.store.Held());
    input.store.DropFirst(length);
  }
  leftOver = LeftOver();
  mixedTime += duration;
  return mix;
}

// The host's clock may be set, and then the mixes go on at their pace. But a host that stalls for seconds then brings
// what it owes.
void AudioMixer::Advance(int64_t time) {
  constexpr int64_t LongestStall = 60 * TicksPerSecond;
  const int64_t passed = time - std::exchange(hostTime, time);
  now += passed >= 0 && passed < LongestStall ? passed : interval;
  ++calls;
}

void AudioMixer::CompareAges() {
  for (Input& input : inputs) {
    const int64_t age = DurationOf(Ready(input), format) + mixedTime - now;
    input.ages.least = std::min(input.ages.least, age);
    input.ages.most = std::max(input.ages.most, age);
  }
  if (mixedTime < periodEnd) return;
  Align();
  interval = (now - periodStart) / calls;
  periodEnd = mixedTime + TicksPerSecond;
  periodStart = now;
  calls = 0;
}

// The last bit of live sound waits for what follows, so that it can fade where nothing does.
size_t AudioMixer::Ready(const Input& input) const {
  const size_t held = input.store.Held().size();
  return input.isHeard ? held - std::min(held, silence.size()) : held;
}

size_t AudioMixer::LeastReady(bool isHeard) const {
  size_t least = 0;
  for (const Input& input : inputs)
    if (const size_t ready = input.isHeard == isHeard ? Ready(input) : 0; ready && (!least || ready < least))
      least = ready;
  return least;
}

// Returns how much is to be mixed.
size_t AudioMixer::BytesDue() {
  constexpr int MostWaits = 6; // Who feeds files faster than they play waits for no time.
  const size_t least = LeastReady(/*isHeard=*/true), due = least ? least : LeastReady(/*isHeard=*/false);
  if (!due) return 0;
  const auto lacksSound = [this](const Input& input) { return input.isHeard && !Ready(input); };
  const bool isAwaiting = std::ranges::any_of(inputs, lacksSound);
  if (isAwaiting && !waitsSince) waitsSince = now, waits = 0;
  if (isAwaiting && now - *waitsSince < Patience && ++waits < MostWaits) return 0;
  waitsSince.reset();

  // While live input rests, the time sets the pace of what is fed far ahead.
  const auto rests = [&](const Input& input) {
    const bool onlyBegins = least && !input.isHeard;
    return input.firstArrival && (onlyBegins || !Ready(input));
  };
  const bool isTooMuch = DurationOf(due, format) > LongestBlock && std::ranges::any_of(inputs, rests);
  const size_t length = isTooMuch ? std::min(due, BytesIn(now - mixedAt, format)) : due;
  mixedAt = isTooMuch ? mixedAt + DurationOf(length, format) : now;
  return length;
}

// A microphone may have been on long before the first frame. But a host may also have fed a whole piece of music.
void AudioMixer::JudgeFirstSound(Input& input) {
  const size_t held = input.store.Held().size();
  const int64_t old = DurationOf(held - std::min(held, input.latestBlock), format);
  input.missed = std::min(input.missed, old); // it may have rested
  Judge(input, old);
}

// What an input has brought last was captured when the others' latest sound was, of which so much is ready. So one that
// begins may have to wait for a moment.
void AudioMixer::Begin(Input& input, int64_t ready) {
  input.isHeard = true;
  input.ages = {};
  if (!ready) return;
  const std::span<uint8_t> held = input.store.Held();
  Blend(silence, held.first(std::min(held.size(), silence.size())));
  const size_t wanted = BytesIn(ready, format) + silence.size();
  input.store.PutSilenceFirst(wanted - std::min(wanted, held.size()), format);
}

void AudioMixer::DoWithout(Input& input, size_t length) {
  input.missed += DurationOf(length, format);
  if (!std::exchange(input.isHeard, false)) return;
  const PcmBytes last = input.store.Held();
  part.assign(length, SilenceByte(format));
  Blend(last, std::span(part).first(std::min(length, last.size())));
  input.store.DropFirst(last.size());
  AddToMix(part);
}

// The newest sound of all live inputs was captured at the same time, as far as they have brought it yet. So they are in
// step when what they hold is equally old.
void AudioMixer::Align() {
  const auto isSteady = [](const Input& input) { // and not just a piece that gets shorter
    return input.isHeard && input.ages.isWhole && input.ages.most - input.ages.least < TicksPerSecond / 2;
  };
  newest.reset();
  for (const Input& input : inputs)
    if (isSteady(input) && !input.isFedAhead) newest = std::min(newest.value_or(INT64_MAX), input.ages.most);
  for (Input& input : inputs) {
    input.stretcher.MakeUpFor(0, 1);
    if (newest && isSteady(input)) { // The mix waits for long blocks, but not for too long ones.
      const int64_t jitter = input.ages.most - input.ages.least;
      Judge(input, std::max<int64_t>(input.ages.most - *newest - std::max<int64_t>(jitter - Patience, 0), 0));
    }
    input.ages = {.isWhole = true};
  }
}

// One that has hung has made the mix go on without it, and brings what it owes, or a little less. Whatever else it has
// in hand was fed ahead, such as a file.
void AudioMixer::Judge(Input& input, int64_t lateness) {
  constexpr int64_t LargestDrift = 50 * TicksPerMillisecond, MostLost = TicksPerSecond;
  constexpr double Settling = 4; // seconds
  const int64_t unpaid = input.missed - lateness;
  const bool hasHung = !input.isFedAhead && lateness > LargestDrift && unpaid > -LargestDrift && unpaid < MostLost;
  input.missed = hasHung ? std::max<int64_t>(unpaid, 0) : 0;
  if (hasHung) LeaveOut(input, std::exchange(lateness, 0));
  input.isFedAhead = lateness > LongestJitter;
  if (!input.isFedAhead) input.stretcher.MakeUpFor(-TicksToSeconds(lateness), Settling);
}

void AudioMixer::LeaveOut(Input& input, int64_t duration) {
  const std::span<uint8_t> held = input.store.Held();
  const size_t length = std::min(BytesIn(duration, format), held.size() - std::min(held.size(), silence.size()));
  Blend(held, held.subspan(length, silence.size()));
  input.store.DropFirst(length);
}

// Fades from one sound to the other, which becomes the result.
void AudioMixer::Blend(PcmBytes from, std::span<uint8_t> to) const {
  const uint32_t bytes = format.SampleBytes();
  for (size_t at = 0; at < to.size(); at += bytes) {
    const double share = double(at) / double(to.size());
    StoreSample(int32_t(std::lerp(LoadSample(&from[at], bytes), LoadSample(&to[at], bytes), share)), &to[at], bytes);
  }
}

} // namespace orva
