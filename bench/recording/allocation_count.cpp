/*
 * Puts its own allocation functions before those of the C library: they pass each request on to
 * glibc and add one to a counter while the calling thread's flag is set. The flag falls at the end
 * call, or as soon as the thread sends a frame, so what the encoder allocates there stays out.
 * Flag and counter are thread-local, so threads need no lock and never see each other's counts.
 */
#include "bench/recording/allocation_count.h"

#include <cerrno>
#include <cstddef>
#include <utility>

#include <dlfcn.h>

namespace {

thread_local bool isCounting = false;
thread_local uint64_t allocations = 0;

template <class Block>
Block Counted(Block block) {
  // Adds 1 or 0 without looking at the block, so failed requests count too.
  allocations += isCounting;
  return block;
}

} // namespace

void orva::bench::BeginCountingAllocations() { isCounting = true; }

uint64_t orva::bench::EndCountingAllocations() {
  isCounting = false;
  return std::exchange(allocations, 0);
}

// The program's own definitions stand in front of those of the libraries.
#pragma GCC visibility push(default)
extern "C" {
void* __libc_malloc(size_t bytes);
void* __libc_calloc(size_t count, size_t bytes);
void* __libc_realloc(void* block, size_t bytes);
void* __libc_memalign(size_t alignment, size_t bytes);

void* malloc(size_t bytes) { return Counted(__libc_malloc(bytes)); }
void* calloc(size_t count, size_t bytes) { return Counted(__libc_calloc(count, bytes)); }
void* realloc(void* block, size_t bytes) { return Counted(__libc_realloc(block, bytes)); }
void* aligned_alloc(size_t alignment, size_t bytes) { return Counted(__libc_memalign(alignment, bytes)); }

int posix_memalign(void** block, size_t alignment, size_t bytes) {
  *block = aligned_alloc(alignment, bytes);
  return *block ? 0 : ENOMEM;
}

int avcodec_send_frame(void* context, const void* frame) {
  isCounting = false;
  // RTLD_NEXT finds the library's function behind this one; a plain call would come back here.
  static const auto send = reinterpret_cast<decltype(&avcodec_send_frame)>(dlsym(RTLD_NEXT, "avcodec_send_frame"));
  return send(context, frame);
}
}
#pragma GCC visibility pop
