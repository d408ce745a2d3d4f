#include "core/audio/audio_mixer.h"

#include "core/api/status.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace orva {
namespace {

constexpr int64_t LongestBlock = TicksPerSecond / 4; // of an input that isn't fed far ahead

// Samples of one byte are unsigned, and all wider ones are signed.
template <int Bytes>
void AddSamples(PcmBytes addend, std::span<uint8_t> sum) {
  constexpr int64_t Limit = int64_t(1) << (8 * Bytes - 1);
  constexpr uint32_t ZeroBit = Bytes == 1 ? 0x80 : 0;
  constexpr int Unused = 32 - 8 * Bytes;
  const auto read = [](const uint8_t* sample) {
    uint32_t bits = 0;
    std::memcpy(&bits, sample, Bytes);
    return int64_t(int32_t((bits ^ ZeroBit) << Unused) >> Unused);
  };
  for (size_t i = 0; i < std::min(addend.size(), sum.size()); i += Bytes) {
    const uint32_t bits = uint32_t(std::clamp(read(&sum[i]) + read(&addend[i]), -Limit, Limit - 1)) ^ ZeroBit;
    std::memcpy(&sum[i], &bits, Bytes);
  }
}

constexpr decltype(&AddSamples<1>) addersByWidth[] = {AddSamples<1>, AddSamples<2>, AddSamples<3>, AddSamples<4>};

} // namespace

AudioMixer::AudioMixer(const PcmFormat& format) : format(format) {
  for (uint32_t i = 0; i < Inputs; ++i) inputs.emplace_back(format);
}

Status AudioMixer::Add(uint32_t input, PcmBytes pcm, const PcmFormat& pcmFormat) {
  return inputs[input].Add(pcm, pcmFormat);
}

PcmBytes AudioMixer::Mix() {
  for (MixerInput& input : inputs) input.Forget();
  const size_t length = LeastReady(/*isHeard=*/false);
  BeginMix(length);
  for (MixerInput& input : inputs) {
    if (!length || input.Held().empty()) continue;
    AddToMix(input.Held());
    input.DropFirst(length);
  }
  lead = std::exchange(leftOver, LeftOver());
  return mix;
}

void AudioMixer::BeginMix(size_t length) {
  mix.reserve(BytesPerSecond(format));
  mix.assign(length, SilenceByte(format));
}

void AudioMixer::AddToMix(PcmBytes pcm) { addersByWidth[format.bitsPerSample / 8 - 1](pcm, mix); }

size_t AudioMixer::LeastReady(bool isHeard) const {
  size_t least = 0;
  for (const MixerInput& input : inputs)
    if (const size_t ready = input.IsHeard() == isHeard ? input.Ready() : 0; ready && (!least || ready < least))
      least = ready;
  return least;
}

int64_t AudioMixer::LeftOver() const {
  int64_t most = 0;
  for (const MixerInput& input : inputs)
    if (const int64_t held = DurationOf(input.Held().size(), format); held < LongestBlock) most = std::max(most, held);
  return most;
}

// ---- Live inputs

PcmBytes AudioMixer::MixInSync(int64_t time) {
  if (!now)
    for (MixerInput& input : inputs) input.JudgeFirstAudio();
  Advance(time);
  CompareInputs();
  // This much audio is ready of an input whose latest block has just come.
  const int64_t fresh = newestAge ? *newestAge - mixedTime + now : 0;
  lead = newestAge ? std::clamp<int64_t>(fresh + MixerInput::Fade - interval, 0, LeftOver()) : leftOver;
  leftOver = LeftOver();
  const bool isUnderWay = LeastReady(/*isHeard=*/true);
  const size_t length = BytesDue();
  BeginMix(length);
  if (!length) return {};
  const int64_t duration = DurationOf(length, format);
  for (MixerInput& input : inputs) {
    if (!input.Ready()) {
      AddToMix(input.Rest(length));
      continue;
    }
    // The latest blocks of all inputs were captured at the same time. So an input that begins may have to wait for a
    // moment.
    if (!input.IsHeard())
      input.Begin(isUnderWay ? std::clamp(fresh, duration, duration + MixerInput::LongestJitter) : 0);
    AddToMix(input.Held());
    input.DropFirst(length);
  }
  leftOver = LeftOver();
  mixedTime += duration;
  return mix;
}

// When the host's clock is set, the mixes go on at their pace. But after a stall of seconds, the host feeds the
// backlog, so that time counts.
void AudioMixer::Advance(int64_t time) {
  constexpr int64_t LongestStall = 60 * TicksPerSecond;
  const int64_t passed = time - std::exchange(hostTime, time);
  now += passed >= 0 && passed < LongestStall ? passed : interval;
  ++calls;
}

// The newest audio of all live inputs was captured at about the same time. So they are in step when the audio that they
// hold is equally old.
void AudioMixer::CompareInputs() {
  for (MixerInput& input : inputs) input.NoteAge(mixedTime - now);
  if (mixedTime < periodEnd) return;
  newestAge.reset();
  for (const MixerInput& input : inputs)
    if (const std::optional<int64_t> age = input.SteadyAge()) newestAge = std::min(newestAge.value_or(INT64_MAX), *age);
  for (MixerInput& input : inputs) input.Judge(newestAge);
  interval = (now - periodStart) / calls;
  periodEnd = mixedTime + TicksPerSecond;
  periodStart = now;
  calls = 0;
}

// Returns how much is to be mixed.
size_t AudioMixer::BytesDue() {
  const size_t least = LeastReady(/*isHeard=*/true), due = least ? least : LeastReady(/*isHeard=*/false);
  if (!due || IsToWait()) return 0;

  // While all live inputs rest, the clock sets the pace for those that are fed far ahead.
  const auto rests = [&](const MixerInput& input) {
    const bool onlyBegins = least && !input.IsHeard();
    return input.HasBrought() && (onlyBegins || !input.Ready());
  };
  const bool isTooMuch = DurationOf(due, format) > LongestBlock && std::ranges::any_of(inputs, rests);
  const size_t length = isTooMuch ? std::min(due, BytesIn(now - mixedAt, format)) : due;
  mixedAt = isTooMuch ? mixedAt + DurationOf(length, format) : now;
  return length;
}

// Returns whether to wait for an input that was heard and lacks audio. For a host that feeds files faster than they
// play, the time would not be over soon enough, so the calls count, too.
bool AudioMixer::IsToWait() {
  constexpr int MostWaits = 6;
  const auto lacksAudio = [](const MixerInput& input) { return input.IsHeard() && !input.Ready(); };
  const bool isAwaiting = std::ranges::any_of(inputs, lacksAudio);
  if (isAwaiting && !waitsSince) waitsSince = now, waits = 0;
  if (isAwaiting && now - *waitsSince < MixerInput::Patience && ++waits < MostWaits) return true;
  waitsSince.reset();
  return false;
}

} // namespace orva
