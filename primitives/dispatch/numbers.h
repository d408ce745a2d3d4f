// Rounding and saturation, written once for all families.
#pragma once

#include <cstdint>
#include <limits>

namespace orva {

// The value cut to the range of T. For integers; see also ToElement of the resize families for what they round.
template <class T>
constexpr T Saturate(int64_t value) {
  using Limits = std::numeric_limits<T>;
  return value < Limits::min() ? Limits::min() : value > Limits::max() ? Limits::max() : static_cast<T>(value);
}

// Toward zero. What no int32 can hold, and what is not a number, gives the smallest one instead of undefined behaviour.
constexpr int32_t PrimTruncToInt(double value) {
  return value > -2147483649.0 && value < 2147483648.0 ? static_cast<int32_t>(value)
                                                       : std::numeric_limits<int32_t>::min();
}

}  // namespace orva
