// This compiles one kernel header for the instructions that every CPU has:
//
//   #define PRIM_KERNELS "primitives/resize16s/kernels.h"
//   #include "primitives/dispatch/baseline_build.h"
//
// A kernel header has no include guard, includes nothing but other kernel headers, and puts everything into
// `namespace orva::PRIM_BUILD`. See each_build.h for kernels that gain from newer instructions.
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
