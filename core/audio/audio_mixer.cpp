#include "core/audio/audio_mixer.h"

#include "core/api/status.h"

#include <algorithm>
#include <cstring>

namespace orva {
namespace {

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

Status AudioMixer::Add(uint32_t index, PcmBytes pcm, const PcmFormat& pcmFormat) {
  Input& input = inputs[index];
  if (const Status failure = input.converter.Convert(&pcm, pcmFormat, format)) return failure;
  input.store.Append(pcm, format);
  input.totalBytes += pcm.size();
  return status::Success;
}

void AudioMixer::KeepInSync() {
  constexpr uint64_t SettlingBytes = 576000, AllowedDistance = 8192;
  const uint64_t leading = inputs[0].totalBytes;
  const size_t step = DriftStepBytes(format);
  if (leading <= SettlingBytes) return;
  for (Input& input : std::span(inputs).subspan(1)) {
    const size_t held = input.store.Held().size();
    if (input.totalBytes > leading + AllowedDistance && held > step) {
      input.store.DropLast(step);
      input.totalBytes -= step;
    } else if (input.totalBytes + AllowedDistance < leading && held >= step) {
      input.store.RepeatLast(step);
      input.totalBytes += step;
    }
  }
}

PcmBytes AudioMixer::Mix() {
  const auto framesOf = [&](const Input& input) { return input.store.Held().size() / format.FrameBytes(); };
  size_t frames = 0;
  for (const Input& input : inputs)
    if (framesOf(input) && (!frames || framesOf(input) < frames)) frames = framesOf(input);
  if (!frames) return {};

  mix.reserve(BytesPerSecond(format));
  mix.assign(frames * format.FrameBytes(), SilenceByte(format));
  for (Input& input : inputs) {
    if (!framesOf(input)) continue;
    addersByWidth[format.bitsPerSample / 8 - 1](input.store.Held().data(), mix);
    input.store.DropFirst(mix.size());
  }
  return mix;
}

size_t AudioMixer::LeftOver() const {
  size_t most = 0;
  for (const Input& input : inputs) most = std::max(most, input.store.Held().size());
  return most;
}

} // namespace orva
