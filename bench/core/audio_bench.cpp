// Measures what it costs to bring audio to another sample rate, block by block as hosts feed it, side by side with
// libswresample as it comes. The machine may be busy: contenders take turns, and the fastest round of each counts.
#include "bench/checks.h"
#include "core/audio/pcm.h"
#include "engine/codecs/audio_format.h"
#include "tests/support/patterns.h"

extern "C" {
#include <libswresample/swresample.h>
}

#include <algorithm>
#include <array>
#include <cstdio>
#include <ctime>

using namespace orva;
using bench::Require;

namespace {

constexpr int Rounds = 11, Seconds = 20, BlocksPerSecond = 50;

template <class Convert>
double CoreShare(const PcmFormat& from, Convert convert) { // in percent
  const std::vector<int16_t> block = test::Tone(1000, from.sampleRate, 2, 0, from.sampleRate / BlocksPerSecond);
  const PcmBytes pcm(reinterpret_cast<const uint8_t*>(block.data()), block.size() * sizeof block[0]);
  const std::clock_t start = std::clock();
  for (int i = 0; i < Seconds * BlocksPerSecond; ++i) convert(pcm);
  return 100.0 * double(std::clock() - start) / CLOCKS_PER_SEC / Seconds;
}

double Ours(const PcmFormat& from, const PcmFormat& to) {
  PcmConverter converter;
  return CoreShare(from, [&](PcmBytes pcm) { bench::Check(converter.Convert(&pcm, from, to)); });
}

double Libswresample(const PcmFormat& from, const PcmFormat& to) {
  const ResamplerPointer resampler = OpenResampler(SampleFormat::Of(from), SampleFormat::Of(to));
  Require(resampler != nullptr, "libswresample");
  std::vector<uint8_t> out(BytesPerSecond(to));
  return CoreShare(from, [&](PcmBytes pcm) {
    const uint8_t* source = pcm.data();
    uint8_t* target = out.data();
    Require(swr_convert(resampler.get(), &target, int(to.sampleRate), &source, int(pcm.size() / 4)) >= 0, "a block");
  });
}

} // namespace

int main() {
  std::puts("Stereo, percent of a core   Orva   libswresample");
  for (const auto& [from, to] : {std::pair(44100u, 48000u), {48000, 44100}, {48000, 16000}, {8000, 48000}}) {
    const PcmFormat source = {2, 16, from}, wanted = {2, 16, to};
    std::array least = {100.0, 100.0};
    for (int round = 0; round < Rounds; ++round)
      least = {std::min(least[0], Ours(source, wanted)), std::min(least[1], Libswresample(source, wanted))};
    std::printf("%5u to %5u Hz            %5.2f   %5.2f\n", from, to, least[0], least[1]);
  }
}
