// This compiles one kernel header for every instruction set that pays; baseline_build.h says what it has to look like.
// Only the kernels on the frame path are built so: the others would gain nothing from AVX2, or a quarter at most.
//
// Each build has a namespace of its own, and all other headers are read before the first target is switched on: so the
// linker can never hand a function with newer instructions to a CPU that lacks them. The compiler's own macros
// (__AVX2__ and the like) don't follow the pragma, hence ours.
#include "primitives/dispatch/baseline_build.h"

#define PRIM_HAS_SSSE3

#pragma GCC push_options
#pragma GCC target("ssse3")
#define PRIM_BUILD ssse3
#include "primitives/dispatch/vectors.h"
#include PRIM_KERNELS
#undef PRIM_BUILD
#pragma GCC pop_options

#define PRIM_HAS_AVX2

#pragma GCC push_options
#pragma GCC target("avx2")
#define PRIM_BUILD avx2
#include "primitives/dispatch/vectors.h"
#include PRIM_KERNELS
#undef PRIM_BUILD
#pragma GCC pop_options

#undef PRIM_HAS_SSSE3
#undef PRIM_HAS_AVX2
