#pragma once

#include <cmath>

namespace orva {

// 29.97 is meant to be 30000 / 1001, and so are the other rates of television. With the rounded value, times would move
// away from those that players and editors expect.
inline double ExactFrameRate(double stated) {
  const double whole = std::round(stated * 1.001);
  const bool isFractional = whole > 20 && whole <= 240 && std::abs(stated - whole / 1.001) < 0.005;
  return isFractional ? whole / 1.001 : stated;
}

} // namespace orva
