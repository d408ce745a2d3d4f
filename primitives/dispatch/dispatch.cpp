#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/cpu.h"
#include "primitives/prim.h"

// The linker sets these two around the section that PRIM_BIND fills.
extern "C" [[gnu::visibility("hidden"), gnu::weak]] const orva::PrimName* const __start_prim_names[];
extern "C" [[gnu::visibility("hidden"), gnu::weak]] const orva::PrimName* const __stop_prim_names[];

namespace orva {

constinit PrimLevel primLevel = PrimLevel::Generic;

int InitCpuDispatch() {
  uint64_t features = 0;
  GetCpuFeatures(&features, nullptr);
  const PrimLevel level = LevelOfFeatures(features);
  __builtin_cpu_init(); // the library may be set up before the compiler's own constructors have run
  primLevel = level == PrimLevel::Sse41 && __builtin_cpu_supports("avx2") ? PrimLevel::Sse41OnAvx2 : level;
  return PrimOk;
}

std::span<const PrimName* const> PrimNames() { return {__start_prim_names, __stop_prim_names}; }

} // namespace orva
