#include "primitives/dispatch/scratch.h"

#include <algorithm>
#include <cstdlib>

namespace orva {

namespace {

constexpr std::size_t alignment = 64;
constexpr std::size_t mostBytes = std::size_t{1} << 31;

// This much holds the tables of an 8K image. The address sanitizer sees an overrun only if every block is its own.
#ifdef __SANITIZE_ADDRESS__
constexpr std::size_t mostKept = 0;
#else
constexpr std::size_t mostKept = std::size_t{2} << 20;
#endif

// An arena is used like a stack. What does not fit comes from the heap, and the block grows once nothing is in use. It
// has no destructor of its own: a host may still call from the destructors that run when its thread or program ends.
struct Arena {
  char* block = nullptr;
  std::size_t capacity = 0, limit = mostKept;
  std::size_t inUse = 0, peak = 0; // both count what comes from the heap too

  void Resize(std::size_t bytes) {
    std::free(block);
    block = bytes ? static_cast<char*>(std::aligned_alloc(alignment, bytes)) : nullptr;
    capacity = block ? bytes : 0;
  }
};

constinit thread_local Arena arena;

struct ReleaseAtThreadEnd {
  ~ReleaseAtThreadEnd() { arena.Resize(arena.limit = 0); }
};

void GrowToPeak() {
  const std::size_t wanted = std::min(arena.peak, arena.limit);
  if (wanted <= arena.capacity) return;
  thread_local const ReleaseAtThreadEnd release;
  arena.Resize(wanted);
}

void* Allocate(std::size_t bytes) {
  void* block = nullptr;
  return bytes <= mostBytes && posix_memalign(&block, alignment, std::max<std::size_t>(bytes, 1)) == 0 ? block
                                                                                                       : nullptr;
}

} // namespace

ScratchBytes::ScratchBytes(std::size_t bytes) : size((std::min(bytes, mostBytes) / alignment + 1) * alignment) {
  fromHeap = arena.inUse + size > arena.capacity;
  data = fromHeap ? Allocate(bytes) : arena.block + arena.inUse;
  arena.inUse += size;
  arena.peak = std::max(arena.peak, arena.inUse);
}

ScratchBytes::~ScratchBytes() {
  if (fromHeap) std::free(data);
  arena.inUse -= size;
  if (arena.inUse == 0) GrowToPeak();
}

} // namespace orva
