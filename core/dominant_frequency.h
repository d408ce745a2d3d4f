// The strongest frequency in a row of samples.
#pragma once

#include <span>

namespace orva {

struct Tone {
  double frequency; // hertz
  double amplitude; // 1.0 = full scale
};
Tone FindDominantTone(std::span<const double> samples, double sampleRate);

} // namespace orva
