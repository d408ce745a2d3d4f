// Counts every `new` of the process, and refuses large ones on demand; codecs and muxers are written in C and don't
// show. It replaces the global operators, so it is for a test program of one file.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <new>

namespace {
std::atomic<size_t> allocations = 0, largestAllocation = SIZE_MAX;
}

#define REPLACEMENT [[gnu::visibility("default"), gnu::noinline]] // the library uses these operators too
REPLACEMENT void* operator new(size_t bytes, const std::nothrow_t&) noexcept {
  ++allocations;
  return bytes > largestAllocation ? nullptr : std::malloc(bytes ? bytes : 1);
}
REPLACEMENT void* operator new[](size_t bytes, const std::nothrow_t&) noexcept {
  return operator new(bytes, std::nothrow);
}
REPLACEMENT void* operator new(size_t bytes) {
  void* const block = operator new(bytes, std::nothrow);
  if (!block) throw std::bad_alloc();
  return block;
}
REPLACEMENT void* operator new[](size_t bytes) { return operator new(bytes); }
REPLACEMENT void operator delete(void* block) noexcept { std::free(block); }
REPLACEMENT void operator delete(void* block, size_t) noexcept { operator delete(block); }
REPLACEMENT void operator delete[](void* block) noexcept { operator delete(block); }
REPLACEMENT void operator delete[](void* block, size_t) noexcept { operator delete(block); }
