// Compiles one kernel header for every instruction set that pays:
//
//   #define PRIM_KERNELS "primitives/pixel/kernels.h"
//   #include "primitives/dispatch/each_build.h"
//
// The header has no include guard and no includes of its own but those that this file brings, and puts everything into
// `namespace orva::PRIM_BUILD`. What does not gain from wider registers belongs in ordinary headers instead.
#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include <immintrin.h>

#include "primitives/dispatch/image.h"
#include "primitives/dispatch/numbers.h"
#include "primitives/prim.h"

// The order matters: templates of the standard library that several builds use are compiled for the first.
#define PRIM_BUILD baseline
#include "primitives/dispatch/vectors.h"
#include PRIM_KERNELS
#undef PRIM_BUILD

#pragma GCC push_options
#pragma GCC target("ssse3")
#define PRIM_BUILD ssse3
#include "primitives/dispatch/vectors.h"
#include PRIM_KERNELS
#undef PRIM_BUILD
#pragma GCC pop_options

#pragma GCC push_options
#pragma GCC target("avx2")
#define PRIM_BUILD avx2
#include "primitives/dispatch/vectors.h"
#include PRIM_KERNELS
#undef PRIM_BUILD
#pragma GCC pop_options

#undef PRIM_KERNELS
