#include "core/api/handle_table.h"

#include <atomic>
#include <cstdint>

namespace orva {
namespace {

// Handles look like aligned pointers, for language bindings that expect that, but lie where no allocator puts anything.
// The lower half of none is 0.
constexpr uintptr_t HandleSpacing = 16, FirstHandle = (uintptr_t(1) << 44) + HandleSpacing;
constinit std::atomic<uintptr_t> nextHandle = FirstHandle;

} // namespace

HandleObject::HandleObject() : handle(reinterpret_cast<void*>(nextHandle.fetch_add(HandleSpacing))) {}

} // namespace orva
