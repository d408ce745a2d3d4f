// These functions serve all readers of this directory.
#pragma once

#include "companions/images/images.h"

#include <FreeImage.h>
#include <new>

namespace orva::images {

Result ReadFile(const std::string& fileName, std::string* contents);

// Returns an empty bitmap when the data are damaged, or end before the decoder has all it wants.
Bitmap Decode(std::string_view data, FREE_IMAGE_FORMAT format, int flags = 0);

inline Bitmap OwnOrThrow(FIBITMAP* made) {
  if (!made) throw std::bad_alloc();
  return Bitmap(made);
}

constexpr bool IsTooLarge(uint32_t width, uint32_t height) {
  return width > MaxSide || height > MaxSide || uint64_t(width) * height > MaxPixels;
}

} // namespace orva::images
