#include "core/api/handle_table.h"

#include <atomic>
#include <cstdint>

namespace orva {
namespace {

// Handles look like aligned pointers, for language bindings that expect that, but lie where hardly anything else does.
// The first 50 million have 31 bits, because Python's ctypes passes no more of a number, such as the handle that a
// callback has got.
constexpr uintptr_t FirstHandle = 0x50000000, HandleSpacing = 16;
constinit std::atomic<uintptr_t> nextHandle = FirstHandle;

} // namespace

HandleObject::HandleObject() : handle(reinterpret_cast<void*>(nextHandle.fetch_add(HandleSpacing))) {}

} // namespace orva
