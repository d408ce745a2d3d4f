#include "companions/analysis/dominant_frequency.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>
#include <numbers>
#include <numeric>
#include <span>
#include <vector>

namespace orva {
namespace {

using Spectrum = std::vector<std::complex<double>>;

// This fast Fourier transform works in place. The number of values must be a power of two.
void Transform(Spectrum& values) {
  const size_t n = values.size();
  for (size_t i = 1, j = 0; i < n; ++i) {
    size_t bit = n >> 1;
    for (; j & bit; bit >>= 1) j ^= bit;
    j ^= bit;
    if (i < j) std::swap(values[i], values[j]);
  }
  for (size_t length = 2; length <= n; length *= 2) {
    const std::complex<double> turn = std::polar(1.0, -2 * std::numbers::pi / double(length));
    for (size_t start = 0; start < n; start += length) {
      std::complex<double> w = 1;
      for (size_t k = 0; k < length / 2; ++k, w *= turn) {
        const std::complex<double> even = values[start + k], odd = w * values[start + k + length / 2];
        values[start + k] = even + odd;
        values[start + k + length / 2] = even - odd;
      }
    }
  }
}

struct Tone {
  double frequency, amplitude;
};

Tone FindDominantTone(std::span<const double> samples, double sampleRate) {
  const size_t n = samples.size();
  if (n < 4) return {0, 0};
  const double mean = std::accumulate(samples.begin(), samples.end(), 0.0) / double(n); // is no tone of 0 Hz
  Spectrum values(n);
  for (size_t i = 0; i < n; ++i) // a Hann window keeps a tone between two bins from smearing over all of them
    values[i] = (samples[i] - mean) * (0.5 - 0.5 * std::cos(2 * std::numbers::pi * double(i) / double(n)));
  Transform(values);

  size_t peak = 1;
  for (size_t i = 1; i < n / 2; ++i)
    if (std::norm(values[i]) > std::norm(values[peak])) peak = i;
  const double here = std::abs(values[peak]);
  if (here < 1e-9) return {0, 0};
  // The window's shape tells how far the tone lies from the bin.
  const double left = std::abs(values[peak - 1]), right = std::abs(values[peak + 1]);
  const double offset = right > left ? (2 * right - here) / (right + here) : -(2 * left - here) / (left + here);
  const double spread = std::abs(offset) < 1e-9
                            ? 1
                            : std::numbers::pi * offset * (1 - offset * offset) / std::sin(std::numbers::pi * offset);
  return {(double(peak) + offset) * sampleRate / double(n), here * 4 / double(n) * spread};
}

// Returns a value from -1 to 1. Samples of one byte are unsigned; wider ones are signed and little-endian.
double ReadSample(const uint8_t* sample, uint32_t bytes) {
  if (bytes == 1) return (*sample - 128) / 128.0;
  return int16_t(sample[bytes - 1] << 8 | sample[bytes - 2]) / 32768.0;
}

} // namespace

void qvmf_audio_dominant_freqency(const uint8_t* pcm, uint32_t bits, uint32_t channels, uint32_t sampleRate,
                                  uint32_t frames, uint32_t channel, double* frequency, double* amplitude) {
  constexpr uint32_t MostSamples = 1 << 16;
  const uint32_t bytes = bits / 8;
  std::vector<double> samples(std::min(std::bit_floor(frames), MostSamples));
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = ReadSample(pcm + (i * channels + channel) * bytes, bytes);
  const Tone tone = FindDominantTone(samples, sampleRate);
  *frequency = tone.frequency;
  *amplitude = tone.amplitude;
}

} // namespace orva
