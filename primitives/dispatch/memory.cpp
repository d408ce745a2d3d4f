/*
 * Hands out, moves and clears memory, with every block aligned to 32 bytes. The malloc functions
 * turn their arguments into a count and an element size and meet in Allocate, which applies the
 * one size limit. Blocks come from the C heap, so the release functions simply call free and
 * accept null.
 */
#include "primitives/dispatch/memory.h"

#include <climits>
#include <cstdlib>
#include <cstring>

#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/image.h"
#include "primitives/prim.h"

namespace orva {

namespace {

constexpr int64_t alignment = 32;

constexpr int64_t RoundUp(int64_t bytes) { return (bytes + alignment - 1) / alignment * alignment; }

void* Allocate(int64_t count, int64_t elementBytes) {
  // Two int counts, one of them rounded up to 32, multiply to at most 2^62, so this can't overflow
  // and the limit is tested on the true size.
  const int64_t bytes = count * elementBytes;
  return bytes < 1 || bytes > INT_MAX ? nullptr
                                      : std::aligned_alloc(alignment, static_cast<std::size_t>(RoundUp(bytes)));
}

template <std::size_t elementBytes>
int Move(const void* src, void* dst, int count) {
  if (AnyNull(src, dst)) return PrimNullPointer;
  if (count < 1) return PrimBadSize;
  std::memmove(dst, src, elementBytes * count);
  return PrimOk;
}

int Zero(void* dst, int count) {
  if (!dst) return PrimNullPointer;
  if (count < 1) return PrimBadSize;
  std::memset(dst, 0, count);
  return PrimOk;
}

} // namespace

void* PrimAlignedMalloc(int bytes) { return Allocate(bytes, 1); }
void* PrimMalloc(int bytes) { return Allocate(bytes, 1); }
void* PrimMalloc16(int count) { return Allocate(count, 2); }
void* PrimMalloc32(int count) { return Allocate(count, 4); }
void* PrimMalloc64(int count) { return Allocate(count, 8); }

uint8_t* PrimImageMalloc8uC1(int width, int height, int* step) {
  if (!step) return nullptr;
  // Width 33 gives a step of 64. A width that rounds up past INT_MAX makes Allocate fail, so the
  // cast to int below never meets it.
  void* image = IsEmpty(width, height) ? nullptr : Allocate(height, RoundUp(width));
  *step = image ? static_cast<int>(RoundUp(width)) : 0;
  return static_cast<uint8_t*>(image);
}

void PrimAlignedFree(void* block) { std::free(block); }
void PrimFree(void* block) { std::free(block); }
void PrimImageFree(void* image) { std::free(image); }

PRIM_BIND_BASELINE(PrimMoveVec16, Move<2>)
PRIM_BIND_BASELINE(PrimMoveVec32, Move<4>)
PRIM_BIND_BASELINE(PrimCopyVec32, Move<4>)
PRIM_BIND_BASELINE(PrimZeroVec8u, Zero)

} // namespace orva
