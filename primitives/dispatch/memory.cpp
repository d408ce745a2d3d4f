#include <climits>
#include <cstdint>
#include <cstdlib>

#include "primitives/prim.h"

namespace orva {

namespace {

constexpr int64_t alignment = 32;

constexpr int64_t RoundUp(int64_t bytes) { return (bytes + alignment - 1) / alignment * alignment; }

}  // namespace

void* PrimMalloc(int bytes) {
  return bytes < 1 ? nullptr : std::aligned_alloc(alignment, static_cast<std::size_t>(RoundUp(bytes)));
}

void PrimFree(void* block) { std::free(block); }

uint8_t* PrimImageMalloc8uC1(int width, int height, int* step) {
  if (!step) return nullptr;
  *step = 0;
  if (width < 1 || height < 1) return nullptr;
  const int64_t rowBytes = RoundUp(width);
  if (rowBytes * height > INT_MAX) return nullptr;
  void* image = PrimMalloc(static_cast<int>(rowBytes * height));
  if (image) *step = static_cast<int>(rowBytes);
  return static_cast<uint8_t*>(image);
}

void PrimImageFree(void* image) { PrimFree(image); }

}  // namespace orva
