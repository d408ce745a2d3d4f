#include "core/audio/audio_mixer.h"

#include "core/api/status.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace orva {
namespace {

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

std::optional<int64_t> AudioMixer::TakeAddedDuration() {
  size_t shortest = SIZE_MAX;
  for (MixerInput& input : inputs)
    if (const size_t length = input.TakeAdded()) shortest = std::min(shortest, length);
  added = shortest == SIZE_MAX ? 0 : DurationOf(shortest, format);
  const auto isEmpty = [](const MixerInput& input) { return input.Held().empty(); };
  return std::ranges::all_of(inputs, isEmpty) ? std::nullopt : std::optional(added);
}

PcmBytes AudioMixer::Mix() {
  size_t length = SIZE_MAX;
  for (const MixerInput& input : inputs)
    if (!input.Held().empty()) length = std::min(length, input.Held().size());
  BeginMix(length == SIZE_MAX ? 0 : length);
  for (MixerInput& input : inputs)
    if (!input.Held().empty()) AddToMix(input.Take(length));
  lead = std::exchange(leftOver, LeftOver());
  mixedUntil.reset();
  return mix;
}

PcmBytes AudioMixer::MixInSync(int64_t time) {
  constexpr int64_t LongestSilence = 10 * TicksPerSecond;
  if (IsOneAlone()) {
    Mix();
    interval = added;
    mixedUntil = time - lead + DurationOf(mix.size(), format);
    return mix;
  }
  if (!mixedUntil) interval = added, mixedUntil = time;
  const int64_t begin = *mixedUntil, due = time + interval - MixerInput::Reserve - begin;
  const bool isBehindGap = due > LongestSilence; // which the times show; what the inputs still have goes before it
  BeginMix(BytesIn(isBehindGap ? MixerInput::Reserve : std::max<int64_t>(due, 0), format));
  if (mix.empty()) return mix;
  for (MixerInput& input : inputs) AddToMix(input.TakeLive(mix.size(), begin, interval));
  lead = time - begin;
  leftOver = LeftOver();
  mixedUntil = begin + DurationOf(mix.size(), format);
  if (!isBehindGap) return mix;
  for (MixerInput& input : inputs) input.Rest(*mixedUntil);
  mixedUntil = time;
  return mix;
}

// A single live input has nothing to be in step with.
bool AudioMixer::IsOneAlone() const {
  const auto isFedAhead = [&](const MixerInput& input) {
    return DurationOf(input.Held().size(), format) > MixerInput::LeastAhead;
  };
  return std::ranges::count_if(inputs, &MixerInput::HasBrought) == 1 && std::ranges::none_of(inputs, isFedAhead);
}

void AudioMixer::BeginMix(size_t length) {
  mix.reserve(BytesPerSecond(format));
  mix.assign(length, SilenceByte(format));
}

void AudioMixer::AddToMix(PcmBytes pcm) { addersByWidth[format.bitsPerSample / 8 - 1](pcm, mix); }

int64_t AudioMixer::LeftOver() const {
  constexpr int64_t LongestBlock = TicksPerSecond / 4; // of an input that isn't fed far ahead
  int64_t most = 0;
  for (const MixerInput& input : inputs)
    if (const int64_t held = DurationOf(input.Held().size(), format); held < LongestBlock) most = std::max(most, held);
  return most;
}

} // namespace orva
