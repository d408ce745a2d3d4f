// All families round and saturate with these functions.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <type_traits>

namespace orva {

// Turns a computed value into a sample: integers are cut to their range and truncated, floats stay as they are.
template <class Sample, class Real>
constexpr Sample Truncate(Real value) {
  using Limits = std::numeric_limits<Sample>;
  if constexpr (std::is_floating_point_v<Sample>)
    return static_cast<Sample>(value);
  else // has no branch, so that loops run in vectors
    return static_cast<Sample>(
        static_cast<int32_t>(std::min<Real>(Limits::max(), std::max<Real>(Limits::min(), value))));
}

// The excess over a half catches what rounding errors have left just below one.
inline constexpr double roundingBias = 0.5000001;

// Does the same, but rounds to nearest; halves go away from zero.
template <class Sample, class Real>
constexpr Sample Round(Real value) {
  if constexpr (std::is_floating_point_v<Sample>)
    return static_cast<Sample>(value);
  else if constexpr (std::is_signed_v<Sample>)
    return Truncate<Sample>(value + std::copysign(Real(roundingBias), value));
  else
    return Truncate<Sample>(value + Real(roundingBias));
}

// Rounds a double to single precision, for a formula that goes on in double. GCC 12 drops such a pair of conversions
// when it puts them into vectors, so the float is hidden from it.
inline double InSingle(double value) {
  float single = static_cast<float>(value);
  asm("" : "+x"(single));
  return single;
}

// Truncates toward zero. What no int32 can hold, and what is not a number, gives the smallest one instead of undefined
// behaviour.
constexpr int32_t PrimTruncToInt(double value) {
  return value > -2147483649.0 && value < 2147483648.0 ? static_cast<int32_t>(value)
                                                       : std::numeric_limits<int32_t>::min();
}

} // namespace orva
