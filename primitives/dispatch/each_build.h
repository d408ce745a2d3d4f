// This compiles one kernel header for every instruction set that pays, beginning with the one that every CPU has:
//
//   #define PRIM_KERNELS "primitives/pixel/kernels.h"
//   #include "primitives/dispatch/each_build.h"
//
// A kernel header has no include guard, includes nothing but other kernel headers, and puts everything into
// `namespace orva::PRIM_BUILD`. Only the kernels on the frame path are built so: the others would gain nothing from
// AVX2, or a quarter at most.
//
// Each build has a namespace of its own, and all other headers are read before the first target is switched on: so the
// linker can never hand a function with newer instructions to a CPU that lacks them. The compiler's own macros
// (__AVX2__ and the like) don't follow the pragma, hence ours.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

#include <immintrin.h>

#include "primitives/dispatch/bind.h"
#include "primitives/dispatch/image.h"
#include "primitives/dispatch/numbers.h"
#include "primitives/dispatch/scratch.h"
#include "primitives/prim.h"

#define PRIM_BUILD baseline
#include "primitives/dispatch/vectors.h"
#include PRIM_KERNELS
#undef PRIM_BUILD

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
