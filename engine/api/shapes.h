// The shape of a picture is its width divided by its height, as it is to be seen.
#pragma once

#include <cmath>
#include <cstdint>

namespace orva {

inline double ShapeOf(uint32_t width, uint32_t height) { return double(width) / height; }

// Nobody misses the edges between two shapes that differ by so little: 864 x 480 is as good as 16:9.
inline bool AreAlike(double shape, double other) {
  constexpr double Unseen = 0.03;
  return std::abs(shape / other - 1) < Unseen;
}

} // namespace orva
