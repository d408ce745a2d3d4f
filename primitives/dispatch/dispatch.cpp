#include "primitives/dispatch/bind.h"
#include "primitives/prim.h"

// Set by the linker around the section that PRIM_BIND fills.
extern "C" [[gnu::visibility("hidden"), gnu::weak]] const orva::PrimName* const __start_prim_names[];
extern "C" [[gnu::visibility("hidden"), gnu::weak]] const orva::PrimName* const __stop_prim_names[];

namespace orva {

constinit PrimLevel primLevel = PrimLevel::Generic;

int InitCpuDispatch() {
  __builtin_cpu_init();
  if (__builtin_cpu_supports("sse4.1"))
    primLevel = __builtin_cpu_supports("avx2") ? PrimLevel::Sse41OnAvx2 : PrimLevel::Sse41;
  else if (__builtin_cpu_supports("ssse3"))
    primLevel = PrimLevel::Ssse3;
  else
    primLevel = __builtin_cpu_supports("sse3") ? PrimLevel::Sse3 : PrimLevel::Sse2;
  return PrimOk;
}

std::span<const PrimName* const> PrimNames() { return {__start_prim_names, __stop_prim_names}; }

}  // namespace orva
