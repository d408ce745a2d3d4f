// All families share this access to rows, and these checks of arguments.
#pragma once

#include <cstddef>
#include <type_traits>

namespace orva {

// Steps are bytes and may be negative; the product is formed wide enough for images above 2 GiB.
template <class T>
constexpr T* RowAt(T* image, std::ptrdiff_t step, std::ptrdiff_t row) {
  using Byte = std::conditional_t<std::is_const_v<T>, const unsigned char, unsigned char>;
  return reinterpret_cast<T*>(reinterpret_cast<Byte*>(image) + step * row);
}

template <class... Pointers>
constexpr bool AnyNull(Pointers... pointers) {
  return (!pointers || ...);
}

template <class Plane>
constexpr bool AnyNullPlane(Plane* const* planes, int count) {
  for (int i = 0; i < count; ++i)
    if (!planes[i]) return true;
  return false;
}

constexpr bool IsEmpty(int width, int height) { return width < 1 || height < 1; }

} // namespace orva
