// This is the Lanczos kernel of three lobes, sinc(x) sinc(x / 3), by table.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <type_traits>

#include "primitives/dispatch/numbers.h"

namespace orva::resize {

inline constexpr int lanczosTaps = 6;    // they stand at -2 to 3
inline constexpr int lanczosSteps = 100; // table entries for a distance of 1

// The table is exactly 0 at whole distances, so that positions on a sample copy it. It has two entries beyond the last
// lobe.
inline constexpr std::array<float, 3 * lanczosSteps + 2> PrimResizeLanczosTable = [] {
  std::array<float, 3 * lanczosSteps + 2> table{1};
  for (int i = 1; i < 3 * lanczosSteps; ++i) {
    const double x = std::numbers::pi * i / lanczosSteps;
    if (i % lanczosSteps) table[i] = static_cast<float>(3 * std::sin(x) * std::sin(x / 3) / (x * x));
  }
  return table;
}();

// Makes six weights that add up to one for each position, given as the fraction past its center sample.
template <class Real>
void LanczosWeights(const float* fractions, int count, float* weights) {
  // The generic level adds the raw weights in the order of the taps, the others take the fourth before the third.
  constexpr bool generic = std::is_same_v<Real, double>;
  constexpr int order[] = {0, 1, generic ? 2 : 3, generic ? 3 : 2, 4, 5};
  for (int i = 0; i < count; ++i, weights += lanczosTaps) {
    Real raw[lanczosTaps], sum = 0;
    for (int tap = 0; tap < lanczosTaps; ++tap) {
      const Real distance = std::abs((-Real{fractions[i]} - 2) + tap);
      const Real at = std::min(distance, Real{3}) * lanczosSteps;
      const float* entry = &PrimResizeLanczosTable[static_cast<std::size_t>(at)];
      raw[tap] = (at - static_cast<int>(at)) * (Real{entry[1]} - entry[0]) + entry[0];
    }
    for (int tap : order) sum += raw[tap];
    for (int tap = 0; tap < lanczosTaps; ++tap)
      weights[tap] = static_cast<float>(static_cast<Real>(InSingle(raw[tap])) / sum);
  }
}

} // namespace orva::resize
