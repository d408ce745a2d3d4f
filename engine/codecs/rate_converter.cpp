/*
 * Resamples interleaved 16-bit PCM with libswresample, which works on floats here: samples are
 * widened, run through the filter and rounded back. RateConverter does so for a stream and keeps
 * output that is not yet due in `made` from call to call, so its blocks must come in order.
 * ConvertRate handles a whole piece at once with a resampler of its own and keeps nothing.
 */
#include "engine/codecs/rate_converter.h"

#include "engine/codecs/audio_format.h"

extern "C" {
#include <libswresample/swresample.h>
}

#include <algorithm>
#include <cmath>
#include <numeric>

namespace orva {
namespace {

constexpr float FullScale = 32768;
constexpr int Taps = 64;            // each lasts a sample of the lower rate
constexpr uint64_t HalfFilter = 34; // in such samples, and rounded up

// In 16 bits the filter's own rounding would be heard as false tones.
ResamplerPointer Open(uint32_t channels, uint32_t from, uint32_t to) {
  SampleFormat source = SampleFormat::Of({channels, 32, from}), result = SampleFormat::Of({channels, 32, to});
  source.samples = result.samples = AV_SAMPLE_FMT_FLT;
  return OpenResampler(source, result, Taps);
}

void Widen(PcmSamples pcm, std::vector<float>& out) {
  out.resize(pcm.size());
  std::ranges::transform(pcm, out.begin(), [](int16_t sample) { return float(sample) / FullScale; });
}

// The filter can overshoot full scale, so the clamp comes before the cast: 1.0 gives 32768, which
// becomes 32767 instead of wrapping round.
void Narrow(std::span<const float> samples, int16_t* out) {
  std::ranges::transform(
      samples, out, [](float sample) { return int16_t(std::clamp(std::lrint(sample * FullScale), -32768L, 32767L)); });
}

// Appends what the resampler has ready.
void Resample(SwrContext& resampler, std::span<const float> fed, uint32_t channels, std::vector<float>& made) {
  const int frames = int(fed.size() / channels);
  const size_t before = made.size();
  // This is an upper bound, so `made` grows by it first and shrinks to the true count afterwards.
  // A failed conversion appends nothing.
  const int room = std::max(0, swr_get_out_samples(&resampler, frames));
  made.resize(before + size_t(room) * channels);
  uint8_t* to = reinterpret_cast<uint8_t*>(made.data() + before);
  const uint8_t* from = reinterpret_cast<const uint8_t*>(fed.data());
  const int count = swr_convert(&resampler, &to, room, &from, frames);
  made.resize(before + size_t(std::max(0, count)) * channels);
}

} // namespace

RateConverter::RateConverter(uint32_t channels, uint32_t from, uint32_t to)
    : channels(channels), from(from), to(to), resampler(Open(channels, from, to)) {
  // Silence covers what the filter holds back at first: from 8000 to 48000 Hz that is 34 * 6 + 1 =
  // 205 frames.
  made.resize((HalfFilter * to / std::min(from, to) + 1) * channels);
}

PcmSamples RateConverter::Convert(PcmSamples pcm) {
  // The remainder is carried over, so that rounding doesn't add up: 100 frames from 44100 to 48000
  // Hz give 108 and leave 37200, and the next 100 give 109.
  const uint64_t scaled = pcm.size() / channels * to + remainder;
  const size_t due = size_t(scaled / from) * channels;
  remainder = scaled % from;
  Widen(pcm, fed);
  if (resampler) Resample(*resampler, fed, channels, made);
  // Zeros fill a shortage, so even without a resampler the caller gets the due length, as silence.
  made.resize(std::max(made.size(), due));
  converted.resize(due);
  Narrow(std::span(made).first(due), converted.data());
  made.erase(made.begin(), made.begin() + ptrdiff_t(due));
  return converted;
}

std::vector<int16_t> ConvertRate(PcmSamples pcm, uint32_t channels, uint32_t from, uint32_t to, size_t frames) {
  constexpr uint32_t LowestRate = 1000, LargestRatio = 768;
  const uint32_t divisor = std::gcd(from, to), least = std::min(from, to) / divisor,
                 most = std::max(from, to) / divisor;
  if (most / least > LargestRatio) return {};
  // Raises small reduced rates above 1000 and keeps their ratio: 44100 and 48000 reduce to 147 and
  // 160, and times 7 that is 1029 and 1120.
  const uint32_t factor = least < LowestRate ? LowestRate / least + 1 : 1;
  const ResamplerPointer resampler = Open(channels, from / divisor * factor, to / divisor * factor);
  if (!resampler) return {};
  std::vector<float> fed, made;
  Widen(pcm, fed);
  // The last frame goes on for the length of the filter, without which nothing comes out.
  for (uint64_t frame = 0; frame <= 2 * HalfFilter * from / std::min(from, to); ++frame)
    for (uint32_t channel = 0; channel < channels; ++channel) fed.push_back(fed[fed.size() - channels]);
  Resample(*resampler, fed, channels, made);
  made.resize(frames * channels);
  std::vector<int16_t> converted(made.size());
  Narrow(made, converted.data());
  return converted;
}

} // namespace orva
